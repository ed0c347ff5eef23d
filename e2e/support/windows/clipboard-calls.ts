import koffi from 'koffi'

/** Windows' own calls about the clipboard and the window that owns it. */
const user = koffi.load('user32.dll')
const kernel = koffi.load('kernel32.dll')
export const openClipboard = user.func('int __stdcall OpenClipboard(uintptr_t owner)')
export const closeClipboard = user.func('int __stdcall CloseClipboard()')
export const emptyClipboard = user.func('int __stdcall EmptyClipboard()')
export const nextFormat = user.func('uint32_t __stdcall EnumClipboardFormats(uint32_t format)')
export const registerFormat = user.func('uint32_t __stdcall RegisterClipboardFormatW(str16 name)')
export const getData = user.func('uintptr_t __stdcall GetClipboardData(uint32_t format)')
export const setData = user.func('uintptr_t __stdcall SetClipboardData(uint32_t format, uintptr_t data)')
export const createWindow = user.func(
  'uintptr_t __stdcall CreateWindowExW(uint32_t extended, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, uintptr_t parent, uintptr_t menu, uintptr_t program, uintptr_t parameter)',
)
export const peekMessage = user.func(
  'int __stdcall PeekMessageW(_Out_ uint8_t *message, uintptr_t window, uint32_t first, uint32_t last, uint32_t remove)',
)
export const allocate = kernel.func('uintptr_t __stdcall GlobalAlloc(uint32_t flags, uintptr_t size)')
export const lock = kernel.func('void *__stdcall GlobalLock(uintptr_t data)')
export const unlock = kernel.func('int __stdcall GlobalUnlock(uintptr_t data)')
export const sizeOf = kernel.func('uintptr_t __stdcall GlobalSize(uintptr_t data)')
export const copyOut = kernel.func('RtlMoveMemory', 'void', [koffi.out('uint8_t *'), 'void *', 'uintptr_t'])
export const copyIn = kernel.func('RtlMoveMemory', 'void', ['void *', 'uint8_t *', 'uintptr_t'])
