import { decode, encode } from './wire.ts'

export type FromPage =
  | { kind: 'request'; id: number; channel: string; values: unknown[]; url: string }
  | { kind: 'message'; channel: string; values: unknown[]; url: string }
  | { kind: 'open'; target: string }
  | { kind: 'resize'; bounds: { x: number; y: number; width: number; height: number } }

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown; failure?: string }
  | { kind: 'message'; channel: string; values: unknown[] }

interface Settings {
  /** Names that the page's own code can't guess. */
  binding: string
  event: string
  platform: string
}

/**
 * Runs in a page before its own scripts, and runs the window's bridge script there with `require`
 * answering "electron". It is sent as text, so it uses nothing from outside itself.
 */
function preparePage(settings: Settings, pack: typeof encode, unpack: typeof decode, bridge?: BridgeScript): void {
  if (window.top !== window) return
  const global = globalThis as any
  const call: (text: string) => void = global[settings.binding]
  delete global[settings.binding]
  if (!call) return
  const post = (message: FromPage) => call(pack(message))

  const waiting = new Map<number, (answer: ToPage & { kind: 'answer' }) => void>()
  const listeners = new Map<string, Set<(event: object, ...values: unknown[]) => void>>()
  // A document that is reloaded must not take its predecessor's answers.
  let lastId = Math.floor(Math.random() * 2 ** 40)

  addEventListener(settings.event, (event) => {
    event.stopImmediatePropagation()
    const message: ToPage = unpack((event as CustomEvent<string>).detail)
    if (message.kind === 'message') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener({}, ...message.values)
      return
    }
    waiting.get(message.id)?.(message)
    waiting.delete(message.id)
  })

  const ipcRenderer = {
    invoke: (channel: string, ...values: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        post({ kind: 'request', id, channel, values, url: location.href })
        waiting.set(id, ({ failure, value }) => (failure === undefined ? resolve(value) : reject(new Error(failure))))
      }),
    send: (channel: string, ...values: unknown[]) => post({ kind: 'message', channel, values, url: location.href }),
    on(channel: string, listener: (event: object, ...values: unknown[]) => void) {
      if (!listeners.has(channel)) listeners.set(channel, new Set())
      listeners.get(channel)?.add(listener)
      return ipcRenderer
    },
    removeListener(channel: string, listener: (event: object, ...values: unknown[]) => void) {
      listeners.get(channel)?.delete(listener)
      return ipcRenderer
    },
  }
  const contextBridge = {
    exposeInMainWorld: (key: string, api: unknown) =>
      Object.defineProperty(global, key, { value: api, enumerable: true }),
  }
  // Chromium tells no page where a file lies, so that a dropped file has only its name here.
  const webUtils = { getPathForFile: (file: File & { path?: string }) => file.path ?? '' }

  window.open = (target) => {
    post({ kind: 'open', target: new URL(String(target ?? 'about:blank'), location.href).href })
    return null
  }
  const openLink = (event: MouseEvent) => {
    const link = (event.target as Element | null)?.closest?.('a[href]') as HTMLAnchorElement | null | undefined
    const isForNewWindow = link?.target === '_blank' || event.ctrlKey || event.shiftKey || event.button === 1
    if (!link || !isForNewWindow || event.defaultPrevented) return
    event.preventDefault()
    post({ kind: 'open', target: link.href })
  }
  addEventListener('click', openLink)
  addEventListener('auxclick', openLink)
  addEventListener('resize', () =>
    post({ kind: 'resize', bounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight } }),
  )

  const module = { exports: {} }
  const require = (name: string) => {
    if (name === 'electron') return { contextBridge, ipcRenderer, webUtils }
    throw new Error(`A bridge script can't require '${name}' here`)
  }
  bridge?.(require, module, module.exports, { platform: settings.platform, env: {}, argv: [] })
}

type BridgeScript = (require: (name: string) => unknown, module: object, exports: object, process: object) => void

export function pageScript(settings: Settings, bridge: string | undefined): string {
  const run = bridge === undefined ? 'undefined' : `(require, module, exports, process) => {${bridge}\n}`
  return `(${preparePage})(${JSON.stringify(settings)}, ${encode}, ${decode}, ${run})`
}
