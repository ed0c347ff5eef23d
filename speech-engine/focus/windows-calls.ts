import koffi from 'koffi'

export type Handle = number | bigint

const user = koffi.load('user32.dll')
const kernel = koffi.load('kernel32.dll')

const foregroundWindow = user.func('uintptr_t __stdcall GetForegroundWindow()') as () => Handle
const threadOf = user.func('uint32_t __stdcall GetWindowThreadProcessId(uintptr_t window, _Out_ uint32_t *process)')
const threadInfo = user.func('int __stdcall GetGUIThreadInfo(uint32_t thread, _Inout_ uint8_t *info)')
const className = user.func('int __stdcall GetClassNameW(uintptr_t window, _Out_ uint16_t *name, int size)')
const moveMemory = kernel.func('RtlMoveMemory', 'void', [koffi.out('uint8_t *'), 'uintptr_t', 'uintptr_t'])

/** The structure about a thread's windows: its size, and where it names the one with the keyboard and the caret. */
const THREAD_INFO = { size: 72, focus: 16, caretWindow: 48, caret: 56 }

export interface FocusedControl {
  window: Handle
  className: string
  processId: number
  /** In the control's own coordinates; null where it draws a caret of its own. */
  caret: { x: number; y: number; height: number } | null
}

/** Positions are then those of the real screen, whatever its scaling. */
export function seeRealPixels(): void {
  const perMonitor = -4
  try {
    if (user.func('int __stdcall SetProcessDpiAwarenessContext(intptr_t context)')(perMonitor)) return
  } catch {
    // Not known before Windows 10.
  }
  user.func('int __stdcall SetProcessDPIAware()')()
}

export function focusedControl(): FocusedControl | null {
  const process = [0]
  const thread = threadOf(foregroundWindow(), process)
  const info = Buffer.alloc(THREAD_INFO.size)
  info.writeUInt32LE(info.length)
  if (!thread || !threadInfo(thread, info)) return null
  const window = info.readBigUInt64LE(THREAD_INFO.focus)
  if (!window) return null
  const [x, y, , bottom] = [0, 4, 8, 12].map((offset) => info.readInt32LE(THREAD_INFO.caret + offset)) as [
    number,
    number,
    number,
    number,
  ]
  const hasCaret = info.readBigUInt64LE(THREAD_INFO.caretWindow) === window && bottom > y
  return {
    window,
    className: classNameOf(window),
    processId: process[0] ?? 0,
    caret: hasCaret ? { x, y, height: bottom - y } : null,
  }
}

export function classNameOf(window: Handle): string {
  const name = new Uint16Array(200)
  return String.fromCharCode(...name.subarray(0, className(window, name, name.length)))
}

export function copyOf(address: Handle, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  if (length > 0) moveMemory(bytes, address, length)
  return bytes
}
