import { loadForeignFunctions } from '../foreign-functions.ts'

const INFO_SIZE = 8
const VK_SHIFT = 16
const VK_CONTROL = 17
const VK_ALT = 18
const DOWN = 0x80
/** Otherwise an accent that was just typed would be lost. */
const CHANGES_NOTHING = 4
const TO_CHARACTER = 2

/** Reads Windows' tick of the last user input: good only for telling two readings apart. */
export function bindLastInputTick(): () => number | null {
  const read = loadForeignFunctions().load('user32.dll').func('int __stdcall GetLastInputInfo(void *info)')
  return () => {
    const info = Buffer.alloc(INFO_SIZE)
    info.writeUInt32LE(INFO_SIZE)
    return read(info) ? info.readUInt32LE(4) : null
  }
}

/** Reads whether a key is down now, in the highest of 16 bits. */
export function bindKeyState(): (vk: number) => number {
  return loadForeignFunctions().load('user32.dll').func('int16_t __stdcall GetAsyncKeyState(int32_t vKey)')
}

/** Finds the keyboard layout of the program in front. */
function bindForegroundLayout(): () => number {
  const user32 = loadForeignFunctions().load('user32.dll')
  const foreground = user32.func('uintptr_t __stdcall GetForegroundWindow()')
  const threadOf = user32.func('uint32_t __stdcall GetWindowThreadProcessId(uintptr_t window, void *process)')
  const layoutOf = user32.func('uintptr_t __stdcall GetKeyboardLayout(uint32_t thread)')
  return () => layoutOf(threadOf(foreground(), null))
}

/** Reads what a key writes alone, an accent that waits for its letter too. */
export function bindPlainCharacters(): (vk: number) => string {
  const layout = bindForegroundLayout()
  const read = loadForeignFunctions()
    .load('user32.dll')
    .func('uint32_t __stdcall MapVirtualKeyExW(uint32_t vk, uint32_t kind, uintptr_t layout)')
  return (vk) => {
    const character = read(vk, TO_CHARACTER, layout()) & 0xffff
    return character > 0x20 ? String.fromCharCode(character) : ''
  }
}

/** Finds out whether a key writes a character with AltGr, in the keyboard layout of the program in front. */
export function bindAltGrCharacters(): (vk: number, isShifted: boolean) => boolean {
  const user32 = loadForeignFunctions().load('user32.dll')
  const layout = bindForegroundLayout()
  const read = user32.func(
    'int __stdcall ToUnicodeEx(uint32_t vk, uint32_t scan, void *keys, void *text, int size, uint32_t flags, uintptr_t layout)',
  )
  return (vk, isShifted) => {
    const keys = Buffer.alloc(256)
    for (const held of [VK_CONTROL, VK_ALT]) keys[held] = DOWN
    if (isShifted) keys[VK_SHIFT] = DOWN
    const text = Buffer.alloc(16)
    const length = read(vk, 0, keys, text, text.length / 2, CHANGES_NOTHING, layout())
    // An accent that waits for its letter has a negative one.
    return length < 0 || (length > 0 && text.readUInt16LE() >= 0x20)
  }
}
