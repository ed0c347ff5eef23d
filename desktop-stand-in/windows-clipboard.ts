import { setTimeout as pause } from 'node:timers/promises'
import koffi from 'koffi'
import type { ClipboardStore } from './clipboard.ts'

const user = koffi.load('user32.dll')
const kernel = koffi.load('kernel32.dll')
const open = user.func('int __stdcall OpenClipboard(uintptr_t owner)')
const close = user.func('int __stdcall CloseClipboard()')
const empty = user.func('int __stdcall EmptyClipboard()')
const nextFormat = user.func('uint32_t __stdcall EnumClipboardFormats(uint32_t format)')
const getData = user.func('uintptr_t __stdcall GetClipboardData(uint32_t format)')
const setData = user.func('uintptr_t __stdcall SetClipboardData(uint32_t format, uintptr_t data)')
const register = user.func('uint32_t __stdcall RegisterClipboardFormatW(str16 name)')
const createWindow = user.func(
  'uintptr_t __stdcall CreateWindowExW(uint32_t extended, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, uintptr_t parent, uintptr_t menu, uintptr_t program, uintptr_t parameter)',
)
const peekMessage = user.func(
  'int __stdcall PeekMessageW(_Out_ uint8_t *message, uintptr_t window, uint32_t first, uint32_t last, uint32_t remove)',
)
const allocate = kernel.func('uintptr_t __stdcall GlobalAlloc(uint32_t flags, uintptr_t size)')
const lock = kernel.func('void *__stdcall GlobalLock(uintptr_t data)')
const unlock = kernel.func('int __stdcall GlobalUnlock(uintptr_t data)')
const sizeOf = kernel.func('uintptr_t __stdcall GlobalSize(uintptr_t data)')
const copyOut = kernel.func('RtlMoveMemory', 'void', [koffi.out('uint8_t *'), 'void *', 'uintptr_t'])
const copyIn = kernel.func('RtlMoveMemory', 'void', ['void *', 'uint8_t *', 'uintptr_t'])

const TEXT = 13
const PICTURE = 8
const FILES = 15
const MOVEABLE = 2
const TRIES = 50
const MESSAGE_BYTES = 64
/** The formats that Chromium names; it passes over all others. It would convert a picture, which here stays as it is. */
const FORMATS = new Map<string, number>([
  ['text/plain', TEXT],
  ['text/html', register('HTML Format')],
  ['text/rtf', register('Rich Text Format')],
  ['image/png', PICTURE],
  ['text/uri-list', FILES],
])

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
      empty()
      for (const [type, bytes] of formats) {
        const format = FORMATS.get(type)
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
    for (let tries = 0; !open(this.#owner); tries++) {
      if (tries === TRIES) throw new Error('Another program holds the clipboard')
      await pause(5)
    }
    try {
      return step()
    } finally {
      close()
    }
  }
}

function bytesOf(format: number): Buffer | undefined {
  const data = getData(format)
  if (!data) return undefined
  const bytes = Buffer.alloc(Number(sizeOf(data)))
  copyOut(bytes, lock(data), bytes.length)
  unlock(data)
  if (format !== TEXT) return bytes
  const text = bytes.toString('utf16le')
  return Buffer.from(text.slice(0, text.indexOf('\0')))
}
