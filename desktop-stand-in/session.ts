import { EventEmitter } from 'node:events'
import type { Conforms } from './conformity.ts'
import { record } from './recorder.ts'

type DisplayMediaHandler = Parameters<Electron.Session['setDisplayMediaRequestHandler']>[0]

class Session extends EventEmitter {
  displayMediaHandler: DisplayMediaHandler = null

  setDisplayMediaRequestHandler(handler: DisplayMediaHandler): void {
    record('Session.setDisplayMediaRequestHandler', [handler], this)
    this.displayMediaHandler = handler
  }

  setPermissionRequestHandler(handler: Parameters<Electron.Session['setPermissionRequestHandler']>[0]): void {
    record('Session.setPermissionRequestHandler', [handler], this)
  }

  setPermissionCheckHandler(handler: Parameters<Electron.Session['setPermissionCheckHandler']>[0]): void {
    record('Session.setPermissionCheckHandler', [handler], this)
  }

  async clearCache(): Promise<void> {
    record('Session.clearCache', [], this)
  }
}

export const session = { defaultSession: new Session() as unknown as Electron.Session }

export type Checked = Conforms<Session, Electron.Session>
