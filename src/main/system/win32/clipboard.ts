import { setTimeout as pause } from 'node:timers/promises'
import { loadForeignFunctions } from '../foreign-functions.ts'

/** Keep a text out of the clipboard's history, and from other computers. */
export const PASSING_MARKS = [
  'ExcludeClipboardContentFromMonitorProcessing',
  'CanIncludeInClipboardHistory',
  'CanUploadToCloudClipboard',
]
/** Password managers and private browser windows set one of them, so that nobody keeps what they copied. */
const PRIVATE_MARKS = [...PASSING_MARKS, 'Clipboard Viewer Ignore']

export const UNICODE_TEXT = 13
const PAGE = 'HTML Format'
const TRIES = 20
const TRY_EVERY_MS = 50

let binding: ReturnType<typeof bind> | null | undefined

/** Whether the clipboard's owner wants no copy of it. */
export function isWindowsClipboardPrivate(): boolean {
  const windows = bindOnce()
  return windows?.marks.some((mark) => windows.isFormatAvailable(mark)) ?? false
}

/** Of all kinds, also of those that the shell doesn't list. */
export function hasWindowsClipboardContent(): boolean {
  return (bindOnce()?.countFormats() ?? 0) > 0
}

/**
 * The shell says nothing when another program holds the clipboard and it writes in vain. What was there
 * before, perhaps a password, would then be pasted in place of the text.
 */
export async function writeWindowsClipboard(write: () => void | Promise<void>): Promise<void> {
  const windows = bindOnce()
  if (!windows) return write()
  for (let tries = 0; tries < TRIES; tries += 1) {
    const before = windows.countChanges()
    await write()
    if (windows.countChanges() !== before) return
    await pause(TRY_EVERY_MS)
  }
  throw new Error('another program holds the clipboard')
}

/** Many Windows programs show a line feed alone as nothing. */
export function withWindowsLineBreaks(text: string): string {
  return text.replace(/\r?\n/g, '\r\n')
}

/** Held by another program, the clipboard seems to be empty. */
export async function readWindowsText(read: () => Promise<string>): Promise<string> {
  const windows = bindOnce()
  let text = await read()
  for (let tries = 0; !text && tries < TRIES && windows?.isFormatAvailable(UNICODE_TEXT); tries += 1) {
    await pause(TRY_EVERY_MS)
    text = await read()
  }
  return text
}

/** A copied page with its head. The shell reads what was selected in it, and cells would lose their styles. */
export async function readWindowsPage(): Promise<Buffer | null> {
  const windows = bindOnce()
  if (!windows?.isFormatAvailable(windows.page)) return null
  for (let tries = 0; !windows.openClipboard(0); tries += 1) {
    if (tries === TRIES) return null
    await pause(TRY_EVERY_MS)
  }
  try {
    const data = windows.getData(windows.page)
    const start = data && windows.lock(data)
    if (!start) return null
    const bytes = Buffer.alloc(Number(windows.sizeOf(data)))
    windows.copy(bytes, start, bytes.length)
    windows.unlock(data)
    return bytes
  } finally {
    windows.closeClipboard()
  }
}

function bindOnce() {
  if (binding === undefined) binding = process.platform === 'win32' ? bind() : null
  return binding
}

function bind() {
  const foreign = loadForeignFunctions()
  const user32 = foreign.load('user32.dll')
  const kernel32 = foreign.load('kernel32.dll')
  const register = user32.func('uint32_t __stdcall RegisterClipboardFormatW(const char16_t *name)')
  return {
    marks: PRIVATE_MARKS.map((name) => register(name)),
    page: register(PAGE),
    openClipboard: user32.func('int __stdcall OpenClipboard(uintptr_t window)'),
    closeClipboard: user32.func('int __stdcall CloseClipboard()'),
    getData: user32.func('uintptr_t __stdcall GetClipboardData(uint32_t format)'),
    lock: kernel32.func('void *__stdcall GlobalLock(uintptr_t memory)'),
    unlock: kernel32.func('int __stdcall GlobalUnlock(uintptr_t memory)'),
    sizeOf: kernel32.func('uintptr_t __stdcall GlobalSize(uintptr_t memory)'),
    copy: kernel32.func('void __stdcall RtlMoveMemory(void *to, const void *from, uintptr_t size)'),
    isFormatAvailable: user32.func('int __stdcall IsClipboardFormatAvailable(uint32_t format)'),
    countChanges: user32.func('uint32_t __stdcall GetClipboardSequenceNumber()'),
    countFormats: user32.func('int __stdcall CountClipboardFormats()'),
  }
}
