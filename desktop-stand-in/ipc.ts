import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import type { Conforms } from './conformity.ts'
import { ShellEvent } from './event.ts'

type Handler = (event: IpcMainInvokeEvent, ...values: any[]) => unknown

/** Whoever speaks to the main process: a page, or a test in a page's place. */
export interface Speaker {
  sender: WebContents | undefined
  url: string
}

function eventFrom<Event>({ sender, url }: Speaker): Event {
  return Object.assign(new ShellEvent(), { sender, senderFrame: { url } }) as unknown as Event
}

class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.#handlers.set(channel, handler)
  }

  removeAllHandlers(): void {
    this.#handlers.clear()
  }

  /** Answers a page's request. Values are copied both ways, so that what can't cross fails here too. */
  async answer(speaker: Speaker, channel: string, values: unknown[]): Promise<unknown> {
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      return structuredClone(await handler(eventFrom(speaker), ...structuredClone(values)))
    } catch (thrown) {
      throw new Error(`Error invoking remote method '${channel}': ${thrown}`)
    }
  }

  hear(speaker: Speaker, channel: string, values: unknown[]): void {
    this.emit(channel, eventFrom<IpcMainEvent>(speaker), ...structuredClone(values))
  }
}

export const ipcMain = new IpcMain()

/** One of the program's own pages, because it listens to no other. */
export const inProcessPage: Speaker = {
  sender: undefined,
  url: pathToFileURL(join(process.cwd(), 'dist', 'renderer', 'index.html')).href,
}

/** In a window the page's own script answers these; here, in one process, they let a bridge be tested. */
class IpcRenderer extends EventEmitter {
  invoke(channel: string, ...values: any[]): Promise<any> {
    return ipcMain.answer(inProcessPage, channel, values)
  }

  send(channel: string, ...values: any[]): void {
    ipcMain.hear(inProcessPage, channel, values)
  }
}

export const ipcRenderer = new IpcRenderer()

export const contextBridge = {
  exposeInMainWorld(key: string, api: any): void {
    Object.defineProperty(globalThis, key, { value: api, configurable: true })
  },
}

export const webUtils = {
  getPathForFile: (file: File): string => (file as File & { path?: string }).path ?? '',
}

export type Checked = [
  Conforms<IpcMain, Electron.IpcMain>,
  Conforms<IpcRenderer, Electron.IpcRenderer>,
  Conforms<typeof contextBridge, Electron.ContextBridge>,
  Conforms<typeof webUtils, Electron.WebUtils>,
]
