import { decode, encode } from './wire.ts'

export type FromPage =
  | { kind: 'request'; id: number; channel: string; values: unknown[]; url: string }
  | { kind: 'message'; channel: string; values: unknown[]; url: string }
  | { kind: 'open'; target: string }
  | { kind: 'drag'; x: number; y: number; isStart: boolean }
  | { kind: 'files'; id: number; count: number }
  | { kind: 'capture'; id: number; audioRequested: boolean }
  | { kind: 'resize'; bounds: { x: number; y: number; width: number; height: number } }

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown; failure?: string }
  | { kind: 'message'; channel: string; values: unknown[] }

/** What a page may capture, and the name under which Chromium knows the sound of the whole desktop. */
export interface Grant {
  video: boolean
  /** The name of the device that hears what the computer plays. */
  sound?: string
}

interface Settings {
  /** Names that the page's own code can't guess. */
  binding: string
  event: string
  files: string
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
  const keyOf = ({ name, size, lastModified }: File) => `${name}/${size}/${lastModified}`
  const paths = new Map<string, string>()
  const webUtils = { getPathForFile: (file: File) => paths.get(keyOf(file)) ?? '' }

  /**
   * Chromium tells its debugger where a file lies, but no page, and takes its time. So the page gets
   * its files a moment later, by an event that looks like the first.
   */
  const learnPaths = async (files: File[]) => {
    global[settings.files] = files
    const found = await new Promise<string[]>((resolve) => {
      const id = ++lastId
      waiting.set(id, ({ value }) => resolve(value as string[]))
      post({ kind: 'files', id, count: files.length })
    })
    delete global[settings.files]
    for (const [index, file] of files.entries()) paths.set(keyOf(file), found[index] ?? '')
  }
  const hold = (event: Event, files: FileList | null | undefined, again: (files: File[]) => Event) => {
    if (!event.isTrusted || !files?.length) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const { target } = event
    const kept = [...files]
    learnPaths(kept).then(() => target?.dispatchEvent(again(kept)))
  }
  addEventListener(
    'change',
    (event) => hold(event, (event.target as HTMLInputElement).files, () => new Event('change', { bubbles: true })),
    true,
  )
  addEventListener(
    'drop',
    (event) =>
      hold(event, event.dataTransfer?.files, (files) => {
        const dataTransfer = new DataTransfer()
        for (const file of files) dataTransfer.items.add(file)
        const { clientX, clientY } = event
        return new DragEvent('drop', { bubbles: true, cancelable: true, clientX, clientY, dataTransfer })
      }),
    true,
  )

  const devices: MediaDevices | undefined = navigator.mediaDevices
  if (devices) {
    const capture = devices.getDisplayMedia.bind(devices)
    /** Chromium captures a screen without its sound, which only a sound server has. */
    const captureSound = async (label: string) => {
      const source = (await devices.enumerateDevices()).find((device) => device.label.includes(label))
      if (!source) return []
      const asItIs = { echoCancellation: false, noiseSuppression: false, autoGainControl: false }
      const audio = { deviceId: { exact: source.deviceId }, ...asItIs }
      return (await devices.getUserMedia({ audio })).getAudioTracks()
    }
    devices.getDisplayMedia = async ({ video = true, audio = false } = {}) => {
      const granted = await new Promise<Grant>((resolve) => {
        const id = ++lastId
        waiting.set(id, (answer) => resolve(answer.value as Grant))
        post({ kind: 'capture', id, audioRequested: Boolean(audio) })
      })
      if (!granted.video) throw new DOMException('Not supported', 'NotSupportedError')
      const stream = await capture({ video })
      if (audio && granted.sound) for (const track of await captureSound(granted.sound)) stream.addTrack(track)
      return stream
    }
  }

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

  // A browser's own keys reload pages, print them or open its tools; only those for editing text belong here.
  addEventListener('keydown', (event) => {
    const { key, keyCode, ctrlKey, altKey, shiftKey } = event
    // By its code: under a Hangul layout the C key writes another letter and copies all the same.
    const isEditing = key.length > 1 || (shiftKey ? 'VZ' : 'ACVXYZ').includes(String.fromCharCode(keyCode))
    if (ctrlKey && !altKey ? !isEditing : /^F\d+$/.test(key)) event.preventDefault()
  })

  // The title bar that the page draws itself moves the window.
  let isDragging = false
  const isHandle = (element: Element | null): boolean => {
    const region = element && getComputedStyle(element).getPropertyValue('-webkit-app-region')
    return region === 'drag' || (element !== null && region !== 'no-drag' && isHandle(element.parentElement))
  }
  const drag = ({ screenX: x, screenY: y }: MouseEvent) => post({ kind: 'drag', x, y, isStart: !isDragging })
  addEventListener('mousedown', (event) => {
    if (event.button !== 0 || !isHandle(event.target as Element)) return
    drag(event)
    isDragging = true
  })
  addEventListener('mousemove', (event) => {
    isDragging &&= event.buttons === 1
    if (isDragging) drag(event)
  })
  // The outer size would still be the one before.
  addEventListener('resize', () =>
    post({ kind: 'resize', bounds: { x: screenX, y: screenY, width: innerWidth, height: innerHeight } }),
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
