import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { app } from './app.ts'
import type { Conforms } from './conformity.ts'
import { surroundings } from './state.ts'

/**
 * Keeps secrets out of plain files, no more: the key lies beside the data, and whoever can read one
 * can read the other. Electron binds the key to the person's login instead.
 */
function key(): Buffer {
  const path = join(app.getPath('userData'), 'stand-in.key')
  try {
    return readFileSync(path)
  } catch {
    mkdirSync(dirname(path), { recursive: true })
    try {
      writeFileSync(path, randomBytes(32), { mode: 0o600, flag: 'wx' })
    } catch (thrown) {
      if ((thrown as NodeJS.ErrnoException).code !== 'EEXIST') throw thrown
    }
    return readFileSync(path)
  }
}

function refuseIfUnavailable(): void {
  if (!surroundings.isEncryptionAvailable) throw new Error('Encryption is not available.')
}

export const safeStorage = {
  isAsyncEncryptionAvailable: async (): Promise<boolean> => surroundings.isEncryptionAvailable,
  encryptStringAsync: async (text: string): Promise<Buffer> => safeStorage.encryptString(text),
  decryptStringAsync: async (encrypted: Buffer): Promise<Electron.DecryptStringAsyncReturnValue> => ({
    result: safeStorage.decryptString(encrypted),
    shouldReEncrypt: false,
  }),
  isEncryptionAvailable: (): boolean => surroundings.isEncryptionAvailable,
  encryptString(text: string): Buffer {
    refuseIfUnavailable()
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', key(), nonce)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), body])
  },
  decryptString(encrypted: Buffer): string {
    refuseIfUnavailable()
    const decipher = createDecipheriv('aes-256-gcm', key(), encrypted.subarray(0, 12))
    decipher.setAuthTag(encrypted.subarray(12, 28))
    return Buffer.concat([decipher.update(encrypted.subarray(28)), decipher.final()]).toString('utf8')
  },
}

export type Checked = Conforms<typeof safeStorage, Electron.SafeStorage>
