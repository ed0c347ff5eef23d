import type { Conforms } from './conformity.ts'
import { surroundings } from './state.ts'

function refuseIfUnavailable(): void {
  if (!surroundings.isEncryptionAvailable) throw new Error('Encryption is not available.')
}

const inverted = (bytes: Buffer) => Buffer.from(bytes.map((byte) => ~byte))

/** Only for tests, which see by it what would lie in plain text. */
export const safeStorage = {
  isEncryptionAvailable: (): boolean => surroundings.isEncryptionAvailable,
  encryptString(text: string): Buffer {
    refuseIfUnavailable()
    return inverted(Buffer.from(text))
  },
  decryptString(encrypted: Buffer): string {
    refuseIfUnavailable()
    return inverted(encrypted).toString()
  },
}

export type Checked = Conforms<typeof safeStorage, Electron.SafeStorage>
