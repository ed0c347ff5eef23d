import { EventEmitter } from 'node:events'
import type { Conforms } from './conformity.ts'

class Session extends EventEmitter {
  setDisplayMediaRequestHandler(): void {}

  setPermissionRequestHandler(): void {}

  setPermissionCheckHandler(): void {}

  setSpellCheckerLanguages(): void {}

  flushStorageData(): void {}
}

export const session = {
  defaultSession: new Session() as unknown as Electron.Session,
  /** The updater's own. */
  fromPartition: () => new Session() as unknown as Electron.Session,
}

export type Checked = Conforms<Session, Electron.Session>
