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

  setSpellCheckerLanguages(languages: string[]): void {
    record('Session.setSpellCheckerLanguages', [languages], this)
  }
}

const defaultSession = new Session()
const partitions = new Map<string, Session>()

export const session = {
  defaultSession: defaultSession as unknown as Electron.Session,
  fromPartition(name: string): Electron.Session {
    const partition = partitions.get(name) ?? new Session()
    partitions.set(name, partition)
    return partition as unknown as Electron.Session
  },
}

/** What the program grants a page that wants to capture the screen. */
export function askForDisplayMedia(request: Electron.DisplayMediaRequestHandlerHandlerRequest) {
  return new Promise<Electron.Streams>((resolve) => {
    const handler = defaultSession.displayMediaHandler
    if (handler) handler(request, (streams) => resolve(streams ?? {}))
    else resolve({})
  })
}

export type Checked = Conforms<Session, Electron.Session>
