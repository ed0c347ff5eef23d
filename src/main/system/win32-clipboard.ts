import { loadForeignFunctions } from './foreign-functions.ts'

/** Password managers and private browser windows set one of them, so that nobody keeps what they copied. */
const MARKS = [
  'ExcludeClipboardContentFromMonitorProcessing',
  'CanIncludeInClipboardHistory',
  'CanUploadToCloudClipboard',
  'Clipboard Viewer Ignore',
]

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

function bindOnce() {
  if (binding === undefined) binding = process.platform === 'win32' ? bind() : null
  return binding
}

function bind() {
  const user32 = loadForeignFunctions().load('user32.dll')
  const register = user32.func('uint32_t __stdcall RegisterClipboardFormatW(const char16_t *name)')
  return {
    marks: MARKS.map((name) => register(name)),
    isFormatAvailable: user32.func('int __stdcall IsClipboardFormatAvailable(uint32_t format)'),
    countFormats: user32.func('int __stdcall CountClipboardFormats()'),
  }
}
