import { ipcError } from '../../shared/errors.ts'
import type { RequestName } from '../../shared/ipc/contract.ts'
import { handle } from './handle.ts'

/** Answers actions of a feature that this version doesn't have, so that pages can say so. */
export function refuse(code: number, message: string, channels: RequestName[]): void {
  for (const channel of channels) handle(channel, () => ipcError(code, message))
}
