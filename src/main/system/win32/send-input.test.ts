import koffi from 'koffi'
import { beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode } from '../../../shared/errors.ts'
import { NutKeyboardPort } from '../synthetic-keys.ts'
import {
  sendWin32Backspaces,
  sendWin32IdleKey,
  sendWin32PasteChord,
  sendWin32UnicodeReplacement,
  sendWin32UnicodeText,
} from './send-input.ts'

const sendInput = vi.hoisted(() => vi.fn<(count: number, events: Buffer, size: number) => number>())
const bind = (declaration: string) => (declaration.includes('SendInput') ? sendInput : (vk: number) => vk + 500)
vi.mock('../foreign-functions.ts', () => ({ loadForeignFunctions: () => ({ load: () => ({ func: bind }) }) }))

Object.defineProperty(process, 'platform', { value: 'win32' })

/** The structure as Windows documents it, laid out by the compiler's rules. */
const input = koffi.struct({
  type: 'uint32_t',
  event: koffi.union({
    mouse: koffi.struct({
      dx: 'int32_t',
      dy: 'int32_t',
      mouseData: 'uint32_t',
      dwFlags: 'uint32_t',
      time: 'uint32_t',
      dwExtraInfo: 'uintptr_t',
    }),
    keyboard: koffi.struct({
      wVk: 'uint16_t',
      wScan: 'uint16_t',
      dwFlags: 'uint32_t',
      time: 'uint32_t',
      dwExtraInfo: 'uintptr_t',
    }),
  }),
})

/** What the only call sent: "8↓" for a key that goes down, "'a'↑" for a character that comes up. */
function sent(): string {
  expect(sendInput).toHaveBeenCalledOnce()
  const [count, events, size] = sendInput.mock.calls[0] ?? [0, Buffer.alloc(0), 0]
  expect([size, events.length]).toEqual([koffi.sizeof(input), count * size])
  return Array.from({ length: count }, (_, index) => {
    const { type, event } = koffi.decode(events, index * size, input)
    const { wVk, wScan, dwFlags, time, dwExtraInfo } = event.keyboard
    expect([type, time, Number(dwExtraInfo)]).toEqual([1, 0, 0])
    const key = dwFlags & 4 ? (wScan < 0xd800 ? String.fromCharCode(wScan) : wScan.toString(16)) : `${wVk}`
    expect(wVk === 0 || wScan === wVk + 500).toBe(true)
    return key + (dwFlags & 2 ? '↑' : '↓')
  }).join(' ')
}

beforeEach(() => {
  sendInput.mockReset()
  sendInput.mockImplementation((count) => count)
})

test.each([
  [() => sendWin32PasteChord(), '17↓ 86↓ 86↑ 17↑'],
  [() => sendWin32PasteChord(1), '8↓ 8↑ 17↓ 86↓ 86↑ 17↑'],
  [() => sendWin32IdleKey(), '232↓ 232↑'],
  [() => sendWin32UnicodeText('a😀한'), 'a↓ a↑ d83d↓ d83d↑ de00↓ de00↑ 한↓ 한↑'],
  [() => sendWin32UnicodeText('a\r\nb\n'), 'a↓ a↑ 13↓ 13↑ b↓ b↑ 13↓ 13↑'],
  [() => sendWin32Backspaces(2.7), '8↓ 8↑ 8↓ 8↑'],
  [() => sendWin32UnicodeReplacement(2, 'ab', { commitComposition: true }), '32↓ 32↑ 8↓ 8↑ 8↓ 8↑ 8↓ 8↑ a↓ a↑ b↓ b↑'],
  [() => sendWin32UnicodeReplacement(0, 'x', { commitComposition: true }), 'x↓ x↑'],
])('%s goes out as one batch', (send, keys) => {
  expect(send()).toBe(true)
  expect(sent()).toBe(keys)
})

test('calls nothing for nothing', () => {
  expect([sendWin32Backspaces(-3), sendWin32UnicodeText(''), sendWin32UnicodeReplacement(0, '')]).toEqual([
    true,
    true,
    true,
  ])
  expect(sendInput).not.toHaveBeenCalled()
})

test('only a batch that sent nothing is tried another way', async () => {
  const click = vi.fn(async () => {})
  const keyboard = { click, setKeyboardDelay: vi.fn() }
  const library = {
    providerRegistry: { hasKeyboard: () => true, getKeyboard: () => keyboard },
    keyboard: { config: {} },
    Key: { LeftControl: 'Control', V: 'V' },
  }
  const port = new NutKeyboardPort('win32', () => library as never)
  sendInput.mockReturnValueOnce(3)
  await expect(port.paste()).rejects.toMatchObject({
    code: ErrorCode.TextInsertKeySimulationFailed,
    message: expect.stringContaining('3/4'),
  })
  sendInput.mockImplementationOnce(() => {
    throw new Error('broken')
  })
  await expect(port.paste()).rejects.toThrow('unknown insertion result')
  expect(click).not.toHaveBeenCalled()
  sendInput.mockReturnValueOnce(0)
  await port.paste()
  expect(click).toHaveBeenCalledExactlyOnceWith('Control', 'V')
})
