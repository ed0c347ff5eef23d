/**
 * Runs on the Windows machine, on Node for Windows, and does there what a test can't do from outside:
 * `node desk.ts PORT-FILE`. Each request names a function and its values.
 */
import { renameSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import koffi from 'koffi'
import { VK } from '../../../src/shared/keys/binding.ts'
import {
  allocate,
  closeClipboard,
  copyIn,
  copyOut,
  createWindow,
  emptyClipboard,
  getData,
  lock,
  nextFormat,
  openClipboard,
  peekMessage,
  registerFormat,
  setData,
  sizeOf,
  unlock,
} from './clipboard-calls.ts'

const user = koffi.load('user32.dll')
const kernel = koffi.load('kernel32.dll')
const foreground = user.func('uintptr_t __stdcall GetForegroundWindow()')
const threadOf = user.func('uint32_t __stdcall GetWindowThreadProcessId(uintptr_t window, void *process)')
const threadInfo = user.func('int __stdcall GetGUIThreadInfo(uint32_t thread, _Inout_ uint8_t *info)')
const className = user.func('int __stdcall GetClassNameW(uintptr_t window, _Out_ uint16_t *name, int size)')
const windowTitle = user.func('int __stdcall GetWindowTextW(uintptr_t window, _Out_ uint16_t *title, int size)')
const findWindow = user.func('uintptr_t __stdcall FindWindowW(str16 kind, str16 title)')
const isVisible = user.func('int __stdcall IsWindowVisible(uintptr_t window)')
const isZoomed = user.func('int __stdcall IsZoomed(uintptr_t window)')
const send = user.func(
  'intptr_t __stdcall SendMessageW(uintptr_t window, uint32_t message, uintptr_t first, intptr_t second)',
)
const sendText = user.func('SendMessageW', 'intptr_t', ['uintptr_t', 'uint32_t', 'uintptr_t', 'str16'])
const receiveText = user.func('SendMessageW', 'intptr_t', [
  'uintptr_t',
  'uint32_t',
  'uintptr_t',
  koffi.out('uint16_t *'),
])
const openProcess = kernel.func('uintptr_t __stdcall OpenProcess(uint32_t access, int inherits, uint32_t process)')
const system = koffi.load('ntdll.dll')
const suspend = system.func('int __stdcall NtSuspendProcess(uintptr_t process)')
const resume = system.func('int __stdcall NtResumeProcess(uintptr_t process)')
const sendInput = user.func('uint32_t __stdcall SendInput(uint32_t count, void *events, int size)')
const tick = kernel.func('uint32_t __stdcall GetTickCount()')
const formatName = user.func('int __stdcall GetClipboardFormatNameW(uint32_t format, _Out_ uint16_t *name, int size)')

const KEY_EVENT_BYTES = 40
const EXTENDED = 1
const RELEASED = 2
const SET_TEXT = 0x0c
const GET_TEXT = 0x0d
const GET_TEXT_LENGTH = 0x0e
const QUERY_END_SESSION = 0x11
const END_SESSION = 0x16
const GET_SELECTION = 0xb0
const SET_SELECTION = 0xb1
const MOVEABLE = 2
const SUSPEND_RESUME = 0x800
/** Their data isn't memory. */
const HANDLES = [2, 3, 9, 14]
/** Where the structure about a thread's windows names the one with the keyboard. */
const THREAD_INFO = { size: 72, focus: 16 }

const clock = new Int32Array(new SharedArrayBuffer(4))
const owner = createWindow(0, 'static', '', 0, 0, 0, 0, 0, 0, 0, 0, 0)
// The next one to empty the clipboard waits until its owner has heard of it.
const message = Buffer.alloc(64)
setInterval(() => {
  while (peekMessage(message, owner, 0, 0, 1));
}, 5)

function focusedField(): number {
  const info = Buffer.alloc(THREAD_INFO.size)
  info.writeUInt32LE(info.length)
  threadInfo(threadOf(foreground(), null), info)
  return Number(info.readBigUInt64LE(THREAD_INFO.focus))
}

function programInFront(): number {
  const id = Buffer.alloc(4)
  threadOf(foreground(), id)
  return openProcess(SUSPEND_RESUME, 0, id.readUInt32LE())
}

function press(key: number, flags: number, time = 0): void {
  const event = Buffer.alloc(KEY_EVENT_BYTES)
  event.writeUInt32LE(1)
  event.writeUInt16LE(key, 8)
  event.writeUInt32LE(flags, 12)
  event.writeUInt32LE(time, 16)
  sendInput(1, event, event.length)
}

function nameOf(read: (name: Uint16Array, size: number) => number): string {
  const name = new Uint16Array(200)
  return String.fromCharCode(...name.subarray(0, read(name, name.length)))
}

function whileClipboardIsOpen<Answer>(step: () => Answer): Answer {
  const deadline = Date.now() + 2000
  while (!openClipboard(owner)) if (Date.now() > deadline) throw new Error('Another program holds the clipboard')
  try {
    return step()
  } finally {
    closeClipboard()
  }
}

const functions = {
  /** The kind of the control that has the keyboard, such as "Edit". */
  focusedKind: () => nameOf((name, size) => className(focusedField(), name, size)),
  /** The title of the window that has the keyboard; empty while no control in it has it. */
  front: () => (focusedField() ? nameOf((name, size) => windowTitle(foreground(), name, size)) : ''),
  isMaximized(title: string): boolean {
    const window = findWindow(null, title)
    return Boolean(isVisible(window) && isZoomed(window))
  },
  /** Tells a window what Windows tells it when somebody signs out; answers when it is through with it. */
  endSession(title: string): void {
    const window = findWindow(null, title)
    if (send(window, QUERY_END_SESSION, 0, 0)) send(window, END_SESSION, 1, 0)
  },
  text(): string {
    const field = focusedField()
    const text = new Uint16Array(Number(send(field, GET_TEXT_LENGTH, 0, 0)) + 1)
    const length = Number(receiveText(field, GET_TEXT, text.length, text))
    return Buffer.from(text.buffer, 0, length * 2).toString('utf16le')
  },
  /** Fills the focused field and puts the caret at its end. */
  fill(text: string): void {
    const field = focusedField()
    sendText(field, SET_TEXT, 0, text)
    send(field, SET_SELECTION, text.length, text.length)
  },
  select: (from: number, to: number) => void send(focusedField(), SET_SELECTION, from, to),
  selection(): [from: number, to: number] {
    const packed = Number(send(focusedField(), GET_SELECTION, 0, 0))
    return [packed & 0xffff, (packed >>> 16) & 0xffff]
  },
  /** The program in front hangs until it is woken; asking for its text meanwhile would wait for ever. */
  hang: () => void suspend(programInFront()),
  wake: () => void resume(programInFront()),
  /**
   * Holds the AltGr key of a keyboard that has one, alone or while another key is struck: Windows makes up
   * a left Ctrl in the same moment. Wine's keyboards lack it.
   */
  async altGr(milliseconds: number, struck?: number): Promise<void> {
    const time = tick()
    press(VK.CtrlLeft, 0, time)
    press(VK.AltRight, EXTENDED, time)
    if (struck) for (const flags of [0, RELEASED]) press(struck, flags)
    await pause(milliseconds)
    press(VK.CtrlLeft, RELEASED)
    press(VK.AltRight, EXTENDED | RELEASED)
  },
  /** Each format's name or number, with its bytes in Base64. */
  clipboard: () =>
    whileClipboardIsOpen(() => {
      const formats: Record<string, string> = {}
      for (let format = nextFormat(0); format; format = nextFormat(format)) {
        const data = HANDLES.includes(format) ? 0 : getData(format)
        const bytes = Buffer.alloc(data ? Number(sizeOf(data)) : 0)
        if (data) copyOut(bytes, lock(data), bytes.length)
        if (data) unlock(data)
        formats[nameOf((name, size) => formatName(format, name, size)) || format] = bytes.toString('base64')
      }
      return formats
    }),
  /** Nobody else can read or write it meanwhile. */
  holdClipboard: (milliseconds: number) => whileClipboardIsOpen(() => void Atomics.wait(clock, 0, 0, milliseconds)),
  setClipboard: (formats: Record<string, string>) =>
    whileClipboardIsOpen(() => {
      emptyClipboard()
      for (const [name, content] of Object.entries(formats)) {
        const bytes = Buffer.from(content, 'base64')
        const data = allocate(MOVEABLE, bytes.length)
        copyIn(lock(data), bytes, bytes.length)
        unlock(data)
        setData(Number(name) || registerFormat(name), data)
      }
    }),
}

export type Desk = {
  [Name in keyof typeof functions]: (
    ...values: Parameters<(typeof functions)[Name]>
  ) => Promise<Awaited<ReturnType<(typeof functions)[Name]>>>
}

const server = createServer(async (request, response) => {
  try {
    const { name, values } = (await json(request)) as { name: keyof typeof functions; values: [never, never] }
    response.end(JSON.stringify({ answer: await functions[name](...values) }))
  } catch (thrown) {
    response.end(JSON.stringify({ failure: String(thrown) }))
  }
})
server.listen(0, '127.0.0.1', () => {
  const [, , portFile = ''] = process.argv
  writeFileSync(`${portFile}.part`, String((server.address() as AddressInfo).port))
  renameSync(`${portFile}.part`, portFile)
})
