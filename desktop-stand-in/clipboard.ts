import type { ClipboardBookmark } from 'electron'
import type { Conforms } from './conformity.ts'

/** Undefined where the clipboard's owner names a type and doesn't hand it over. */
type Payload = string | Blob | ClipboardBookmark | undefined

export class ClipboardItem {
  readonly #payloads: Record<string, Payload | Promise<Blob | string>>

  constructor(items: Record<string, Payload | Promise<Blob | string>>) {
    this.#payloads = { ...items }
  }

  get types(): string[] {
    return Object.keys(this.#payloads)
  }

  async getType(type: string): Promise<any> {
    if (!(type in this.#payloads)) throw new Error(`The type '${type}' was not found`)
    const payload = await this.#payloads[type]
    if (payload === undefined) throw new Error(`The type '${type}' could not be read`)
    return typeof payload === 'string' ? new Blob([payload], { type }) : payload
  }
}

/** Where the clipboard's formats are kept: in memory, or on the X display. */
export interface ClipboardStore {
  /** A format that can't be read is undefined. Rejects when nothing is known of what is there. */
  read(): Promise<Map<string, Buffer | undefined>>
  write(formats: Map<string, Buffer>): Promise<void>
  /** What is marked on an X display, for terminals to paste. */
  readonly selection?: ClipboardStore
}

export class MemoryClipboard implements ClipboardStore {
  #formats = new Map<string, Buffer>()
  #selection: MemoryClipboard | undefined

  get selection(): MemoryClipboard {
    this.#selection ??= new MemoryClipboard()
    return this.#selection
  }

  async read() {
    return new Map(this.#formats)
  }

  async write(formats: Map<string, Buffer>) {
    this.#formats = new Map(formats)
  }
}

let store: ClipboardStore = new MemoryClipboard()

export function keepClipboardIn(next: ClipboardStore): void {
  store = next
}

async function bytesOf(item: Electron.ClipboardItem, type: string): Promise<Buffer> {
  const payload = await item.getType(type)
  return payload instanceof Blob ? Buffer.from(await payload.arrayBuffer()) : Buffer.from(JSON.stringify(payload))
}

const clipboardOf = (storeOf: () => ClipboardStore) => ({
  clear(): void {
    void storeOf().write(new Map())
  },
  async read(): Promise<Electron.ClipboardItem[]> {
    const formats = await storeOf().read()
    if (formats.size === 0) return []
    const blobs = [...formats].map(([type, bytes]) => [type, bytes && new Blob([new Uint8Array(bytes)], { type })])
    return [new ClipboardItem(Object.fromEntries(blobs)) as Electron.ClipboardItem]
  },
  async readText(): Promise<string> {
    const formats = await storeOf()
      .read()
      .catch(() => undefined)
    return formats?.get('text/plain')?.toString('utf8') ?? ''
  },
  async write(items: Electron.ClipboardItem[]): Promise<void> {
    const formats = new Map<string, Buffer>()
    for (const item of items) for (const type of item.types) formats.set(type, await bytesOf(item, type))
    await storeOf().write(formats)
  },
  async writeText(text: string): Promise<void> {
    await storeOf().write(new Map([['text/plain', Buffer.from(text)]]))
  },
})

export const clipboard = {
  ...clipboardOf(() => store),
  selection: clipboardOf(() => store.selection ?? store) as Electron.Clipboard,
}

export type Checked = [Conforms<typeof clipboard, Electron.Clipboard>, Conforms<ClipboardItem, Electron.ClipboardItem>]
