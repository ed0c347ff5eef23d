import { setTimeout as pause } from 'node:timers/promises'
import type { ClipboardStore } from '../../../desktop-stand-in/clipboard.ts'
import {
  allocate,
  closeClipboard,
  copyIn,
  copyOut,
  createWindow,
  emptyClipboard,
  getData,
  lock,
  nextFormat,
  openClipboard,
  peekMessage,
  registerFormat,
  setData,
  sizeOf,
  unlock,
} from './clipboard-calls.ts'

const TEXT = 13
const PICTURE = 8
const FILES = 15
const MOVEABLE = 2
const TRIES = 50
const MESSAGE_BYTES = 64
/** The formats that Chromium names; it passes over all others. It would convert a picture, which here stays as it is. */
const PAGE = registerFormat('HTML Format')
const FORMATS = new Map<string, number>([
  ['text/plain', TEXT],
  ['text/html', PAGE],
  ['text/rtf', registerFormat('Rich Text Format')],
  ['image/png', PICTURE],
  ['text/uri-list', FILES],
])
/** Chromium writes a page of its own around what it is given, unless it is told to leave it. */
const WRITTEN = new Map([...FORMATS, ['electron application/osclipboard;format="HTML Format"', PAGE]])
WRITTEN.delete('text/html')

/** The clipboard of Windows, with each format's own bytes. */
export class WindowsClipboard implements ClipboardStore {
  readonly #owner = createWindow(0, 'static', '', 0, 0, 0, 0, 0, 0, 0, 0, 0)

  constructor() {
    const message = Buffer.alloc(MESSAGE_BYTES)
    // The next one to empty the clipboard waits until its owner has heard of it.
    setInterval(() => {
      while (peekMessage(message, this.#owner, 0, 0, 1));
    }, 5).unref()
  }

  read() {
    return this.#whileOpen(() => {
      const there = new Set<number>()
      for (let format = nextFormat(0); format; format = nextFormat(format)) there.add(format)
      const known = [...FORMATS].filter(([, format]) => there.has(format))
      return new Map(known.map(([type, format]) => [type, bytesOf(format)]))
    })
  }

  write(formats: Map<string, Buffer>) {
    return this.#whileOpen(() => {
      emptyClipboard()
      for (const [type, bytes] of formats) {
        const format = WRITTEN.get(type)
        if (!format) throw new Error(`The clipboard takes no ${type}`)
        const content = format === TEXT ? Buffer.from(`${bytes}\0`, 'utf16le') : bytes
        const data = allocate(MOVEABLE, content.length)
        copyIn(lock(data), content, content.length)
        unlock(data)
        setData(format, data)
      }
    })
  }

  async #whileOpen<Answer>(step: () => Answer): Promise<Answer> {
    for (let tries = 0; !openClipboard(this.#owner); tries++) {
      if (tries === TRIES) throw new Error('Another program holds the clipboard')
      await pause(5)
    }
    try {
      return step()
    } finally {
      closeClipboard()
    }
  }
}

function bytesOf(format: number): Buffer | undefined {
  const data = getData(format)
  if (!data) return undefined
  const bytes = Buffer.alloc(Number(sizeOf(data)))
  copyOut(bytes, lock(data), bytes.length)
  unlock(data)
  if (format === PAGE) return fragmentOf(bytes)
  if (format !== TEXT) return bytes
  const text = bytes.toString('utf16le')
  return Buffer.from(text.slice(0, text.indexOf('\0')))
}

/** Chromium reads no more of a page than what was selected in it. */
function fragmentOf(page: Buffer): Buffer {
  const place = (name: string) => Number(new RegExp(`${name}:(\\d+)`).exec(page.toString('latin1'))?.[1])
  return page.subarray(place('StartFragment'), place('EndFragment'))
}
