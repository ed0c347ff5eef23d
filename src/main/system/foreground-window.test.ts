import koffi from 'koffi'
import { beforeEach, expect, test, vi } from 'vitest'
import { getForegroundWindowInfo, getLastNativeInputTick, isForegroundKoreanIme } from './foreground-window.ts'

type Answer = (...values: never[]) => unknown
const windows = vi.hoisted(() => ({ calls: {} as Record<string, Answer> }))

/** The declarations go through the real library, which refuses unknown types; the calls come here. */
vi.mock('./foreign-functions.ts', () => ({
  loadForeignFunctions: () => ({
    ...koffi,
    load: () => ({
      func(...declaration: string[]) {
        const [prototype = '', name = /(\w+)\(/.exec(prototype)?.[1] ?? ''] = declaration
        if (declaration.length === 1) koffi.proto(prototype.replace(name, `${name}Declared`))
        return (...values: never[]) => windows.calls[name]?.(...values) ?? 0
      },
    }),
  }),
}))
Object.defineProperty(process, 'platform', { value: 'win32' })

const write = (buffer: Buffer, text: string) => buffer.write(`${text}\0`, 'utf16le')
let path = 'C:\\Apps\\Code.exe'

beforeEach(() => {
  vi.useFakeTimers()
  path = 'C:\\Apps\\Code.exe'
  windows.calls = {
    GetForegroundWindow: () => 77,
    GetWindowTextW: (_: number, buffer: Buffer, length: number) => {
      write(buffer, '메모 – Code')
      return Math.min(length - 1, 9)
    },
    GetWindowThreadProcessId: (_: number, processId: number[]) => {
      processId[0] = 4242
      return 5
    },
    GetWindowRect: (_: number, rect: object) => Object.assign(rect, { left: -10, top: 5, right: 90, bottom: 55 }) && 1,
    OpenProcess: () => 9,
    QueryFullProcessImageNameW: (_process: number, _flags: number, buffer: Buffer, length: number[]) => {
      write(buffer, path)
      length[0] = path.length
      return 1
    },
    GetGUIThreadInfo: (_: number, info: object) => Object.assign(info, { hwndFocus: 78 }) && 1,
    ImmGetDefaultIMEWnd: (window: number) => window + 1000,
    SendMessageTimeoutW: (...values: unknown[]) => {
      ;(values[6] as number[])[0] = values[0] === 1078 ? 1 : 0
      return 1
    },
    GetLastInputInfo: (info: Buffer) => info.writeUInt32LE(0xffff_fff0, 4) && 1,
  }
})

test('describes the foreground window', () => {
  expect(getForegroundWindowInfo()).toEqual({
    hwnd: 77,
    title: '메모 – Code',
    processId: 4242,
    appName: 'Code.exe',
    appPath: path,
    bounds: { x: -10, y: 5, width: 100, height: 50 },
  })
  windows.calls.GetForegroundWindow = () => 0
  expect(getForegroundWindowInfo()).toBeNull()
})

test('notices that a process id belongs to another program now', () => {
  vi.advanceTimersByTime(10_000)
  path = 'C:\\Windows\\cmd.exe'
  expect(getForegroundWindowInfo()?.appName).toBe('cmd.exe')
})

test('asks the focused control for its input method, and the system for its last input', () => {
  expect(isForegroundKoreanIme()).toBe(true)
  windows.calls.SendMessageTimeoutW = () => 0
  expect(isForegroundKoreanIme()).toBe(true)
  vi.advanceTimersByTime(400)
  expect(isForegroundKoreanIme()).toBeNull()
  expect(getLastNativeInputTick()).toBe(0xffff_fff0)
})
