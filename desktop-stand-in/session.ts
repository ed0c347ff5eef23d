import { EventEmitter } from 'node:events'
import type { Conforms } from './conformity.ts'

type DisplayMediaHandler = Parameters<Electron.Session['setDisplayMediaRequestHandler']>[0]

class Session extends EventEmitter {
  displayMediaHandler: DisplayMediaHandler = null

  setDisplayMediaRequestHandler(handler: DisplayMediaHandler): void {
    this.displayMediaHandler = handler
  }

  setPermissionRequestHandler(): void {}

  setPermissionCheckHandler(): void {}

  setSpellCheckerLanguages(): void {}

  flushStorageData(): void {}
}

const defaultSession = new Session()

export const session = {
  defaultSession: defaultSession as unknown as Electron.Session,
  /** The updater's own. */
  fromPartition: () => new Session() as unknown as Electron.Session,
}

export type Checked = Conforms<Session, Electron.Session>
