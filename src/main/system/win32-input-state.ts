import { loadForeignFunctions } from './foreign-functions.ts'

const INFO_SIZE = 8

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
