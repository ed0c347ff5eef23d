import koffi from 'koffi'
import { keepClipboardIn } from './clipboard.ts'
import { surroundings } from './state.ts'
import { WindowsClipboard } from './windows-clipboard.ts'

/** Takes the screen, the pointer, the shortcuts and the clipboard from the Windows that the program runs on. */
export async function followWindows(): Promise<void> {
  const user = koffi.load('user32.dll')
  const position = user.func('int __stdcall GetCursorPos(_Out_ int32_t *point)')
  const metric = user.func('int __stdcall GetSystemMetrics(int index)')
  const [display] = surroundings.displays
  if (display) {
    const size = { width: metric(0), height: metric(1) }
    Object.assign(display, { size, workAreaSize: size })
    display.bounds = display.workArea = { x: 0, y: 0, ...size }
  }
  const cursor = () => {
    const point = [0, 0]
    position(point)
    const [x = 0, y = 0] = point
    return { x, y }
  }
  Object.defineProperty(surroundings, 'cursor', { get: cursor, configurable: true })
  keepClipboardIn(new WindowsClipboard())
}
