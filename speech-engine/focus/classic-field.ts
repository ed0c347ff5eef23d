import koffi from 'koffi'
import type { Reading } from './reading.ts'
import { classNameOf, type FocusedControl, type Handle } from './windows-calls.ts'

const user = koffi.load('user32.dll')
const ask = 'uintptr_t window, uint32_t message, uintptr_t first'
const limits = 'uint32_t flags, uint32_t patience, _Out_ uintptr_t *answer'
const send = user.func(`intptr_t __stdcall SendMessageTimeoutW(${ask}, intptr_t second, ${limits})`)
const sendBuffer = user.func('SendMessageTimeoutW', 'intptr_t', [
  'uintptr_t',
  'uint32_t',
  'uintptr_t',
  koffi.out('uint16_t *'),
  'uint32_t',
  'uint32_t',
  koffi.out('uintptr_t *'),
])
const sendPair = user.func('SendMessageTimeoutW', 'intptr_t', [
  'uintptr_t',
  'uint32_t',
  koffi.out('uint32_t *'),
  koffi.out('uint32_t *'),
  'uint32_t',
  'uint32_t',
  koffi.out('uintptr_t *'),
])
const getStyle = user.func('int32_t __stdcall GetWindowLongW(uintptr_t window, int index)')
const getIdentifier = user.func('int __stdcall GetDlgCtrlID(uintptr_t window)')
const getNeighbour = user.func('uintptr_t __stdcall GetWindow(uintptr_t window, uint32_t relation)')
const getPlace = user.func('int __stdcall GetWindowRect(uintptr_t window, _Out_ int32_t *place)')
const toScreen = user.func('int __stdcall ClientToScreen(uintptr_t window, _Inout_ int32_t *point)')

const GET_TEXT = 0x0d
const GET_TEXT_LENGTH = 0x0e
const GET_SELECTION = 0xb0
const GET_PASSWORD_CHARACTER = 0xd2
const STYLE = -16
const PREVIOUS = 3
const READ_ONLY = 0x800
const PASSWORD = 0x20
const MULTIPLE_LINES = 0x4
const ABORT_IF_HUNG = 2
const PATIENCE_MS = 900
/** Beyond this, no part of the text is worth the time that all of it takes. */
const LONGEST = 20_000_000
const LONGEST_ANSWER = 200_000
const LONGEST_LABEL = 200

/** The edit fields that Windows itself brings, from the oldest to those of today's Notepad. */
export function isClassicField({ className }: FocusedControl): boolean {
  return /^(edit|rich\s?edit)/i.test(className)
}

/** They answer messages, which is faster than UI Automation and knows the caret exactly. */
export function readClassicField({ window, className, processId, caret }: FocusedControl): Reading {
  const answer = [0]
  const question = (message: number) => {
    if (!send(window, message, 0, 0, ABORT_IF_HUNG, PATIENCE_MS, answer)) throw new Error('The field does not answer')
    return Number(answer[0])
  }
  const style = getStyle(window, STYLE)
  const isPassword = (style & PASSWORD) !== 0 || question(GET_PASSWORD_CHARACTER) !== 0
  const [left = 0, top = 0, right = 0, bottom = 0] = numbers(4, (place) => getPlace(window, place))
  const control = {
    available: true,
    isPassword,
    isEditable: (style & READ_ONLY) === 0,
    controlType: style & MULTIPLE_LINES ? 'Document' : 'Edit',
    controlName: labelOf(window),
    controlId: String(getIdentifier(window) || ''),
    className,
    processId,
    elementRect: { x: left, y: top, width: right - left, height: bottom - top },
  }
  if (isPassword) return control

  const length = question(GET_TEXT_LENGTH)
  if (length > LONGEST) return { ...control, isEditable: false }
  const [start, end] = [[0], [0]]
  sendPair(window, GET_SELECTION, start, end, ABORT_IF_HUNG, PATIENCE_MS, answer)
  const written = textOf(window, length)
  // Rich fields count a line break as one character, and hand it out as two.
  const text = /^rich/i.test(className) ? written.replaceAll('\r\n', '\n') : written
  const point = caret && numbers(2, (at) => toScreen(window, at), [caret.x, caret.y])
  return {
    ...control,
    hasSelection: start[0] !== end[0],
    selectedText: text.slice(start[0], end[0]),
    textSource: 'value',
    ...partAround(text, start[0] ?? 0),
    caretRect: point && caret && { x: point[0], y: point[1], width: 1, height: caret.height },
  }
}

function textOf(window: Handle, length: number): string {
  const units = new Uint16Array(length + 1)
  const answer = [0]
  if (!sendBuffer(window, GET_TEXT, units.length, units, ABORT_IF_HUNG, PATIENCE_MS, answer)) {
    throw new Error('The field does not answer')
  }
  return Buffer.from(units.buffer, 0, Number(answer[0]) * 2).toString('utf16le')
}

/** The text that stands in a dialog before its field. */
function labelOf(window: Handle): string {
  const before = getNeighbour(window, PREVIOUS)
  return before && classNameOf(before) === 'Static' ? textOf(before, LONGEST_LABEL) : ''
}

/** Moves in large steps, so that a key stroke leaves it where it was. */
function partAround(text: string, caretOffset: number): { text: string; caretOffset: number } {
  if (text.length <= LONGEST_ANSWER) return { text, caretOffset }
  const step = LONGEST_ANSWER / 4
  const from = Math.max(0, Math.floor(caretOffset / step) - 1) * step
  return { text: text.slice(from, from + LONGEST_ANSWER), caretOffset: caretOffset - from }
}

function numbers(count: number, fill: (values: Int32Array) => unknown, given: number[] = []): number[] {
  const values = new Int32Array(count)
  values.set(given)
  fill(values)
  return [...values]
}
