import koffi from 'koffi'
import type { Reading } from './reading.ts'
import { copyOf, type Handle } from './windows-calls.ts'

const ole = koffi.load('ole32.dll')
const automationTypes = koffi.load('oleaut32.dll')
const initialize = ole.func('int32_t __stdcall CoInitializeEx(uintptr_t reserved, uint32_t model)')
const create = ole.func('CoCreateInstance', 'int32_t', [
  'uint8_t *',
  'uintptr_t',
  'uint32_t',
  'uint8_t *',
  koffi.out('uintptr_t *'),
])
const lengthOfText = automationTypes.func('uint32_t __stdcall SysStringByteLen(uintptr_t text)')
const freeText = automationTypes.func('void __stdcall SysFreeString(uintptr_t text)')
const lastIndex = automationTypes.func(
  'int32_t __stdcall SafeArrayGetUBound(uintptr_t list, uint32_t dimension, _Out_ int32_t *index)',
)
const openList = automationTypes.func('int32_t __stdcall SafeArrayAccessData(uintptr_t list, _Out_ uintptr_t *data)')
const closeList = automationTypes.func('int32_t __stdcall SafeArrayUnaccessData(uintptr_t list)')
const freeList = automationTypes.func('int32_t __stdcall SafeArrayDestroy(uintptr_t list)')

const ANY_THREAD = 0
const IN_THIS_PROCESS = 1
const AUTOMATION = identifier('ff48dba4-60ef-4201-aa87-54103eef594e')
const AUTOMATION_INTERFACE = identifier('30cbe57d-d9d0-452a-ab13-7ac5ac4825ee')
const VALUE_PATTERN = { number: 10_002, type: identifier('a94cd8b1-0844-4cd6-9d2d-640537ab39e9') }
const TEXT_PATTERN = { number: 10_014, type: identifier('32eba289-3583-42c9-9c59-3b6d9a1e9b6a') }
const TEXT_CONTROL = 50_020
const CONTROL_TYPES = new Map([
  [50_004, 'Edit'],
  [50_030, 'Document'],
])
const [START, END] = [0, 1]
const CHARACTER = 0
const PARAGRAPH = 4

/** The functions of each interface that are called here, by their places in it. */
const QUERY = 0
const RELEASE = 2
const SYSTEM = { focusedElement: 8, walker: 14 }
const WALKER = { previous: 7 }
const ELEMENT = {
  pattern: 16,
  processId: 20,
  controlType: 21,
  name: 23,
  isEnabled: 28,
  identifier: 29,
  className: 30,
  helpText: 31,
  isPassword: 35,
  rectangle: 43,
  label: 44,
}
const VALUE = { text: 4, isReadOnly: 5 }
const TEXT = { selection: 5, wholeRange: 7 }
const LIST = { length: 3, element: 4 }
const RANGE = { copy: 3, compareEnds: 5, expand: 6, rectangles: 10, text: 12, moveEndBy: 14, moveEndTo: 15 }

/** As much is read of a document before the caret, and behind it. */
const LONGEST = 200_000
const AROUND_CARET = 20_000
/** Longer ones are texts of their own. */
const LONGEST_LABEL = 40

const types = {
  get: koffi.proto('int32_t __stdcall Get(uintptr_t self, _Out_ uintptr_t *answer)'),
  getNumber: koffi.proto('int32_t __stdcall GetNumber(uintptr_t self, _Out_ int32_t *answer)'),
  getRectangle: koffi.proto('int32_t __stdcall GetRectangle(uintptr_t self, _Out_ int32_t *answer)'),
  getBy: koffi.proto('int32_t __stdcall GetBy(uintptr_t self, int32_t which, _Out_ uintptr_t *answer)'),
  getNextTo: koffi.proto('int32_t __stdcall GetNextTo(uintptr_t self, uintptr_t other, _Out_ uintptr_t *answer)'),
  query: koffi.proto('int32_t __stdcall Query(uintptr_t self, uint8_t *type, _Out_ uintptr_t *answer)'),
  change: koffi.proto('int32_t __stdcall Change(uintptr_t self, int32_t how)'),
  compare: koffi.proto(
    'int32_t __stdcall Compare(uintptr_t self, int32_t end, uintptr_t other, int32_t otherEnd, _Out_ int32_t *answer)',
  ),
  moveBy: koffi.proto(
    'int32_t __stdcall MoveBy(uintptr_t self, int32_t end, int32_t unit, int32_t count, _Out_ int32_t *moved)',
  ),
  moveTo: koffi.proto('int32_t __stdcall MoveTo(uintptr_t self, int32_t end, uintptr_t other, int32_t otherEnd)'),
  release: koffi.proto('uint32_t __stdcall Release(uintptr_t self)'),
}

let system: Handle | undefined

/** For all fields but the classic ones: those of browsers, Office, and today's own programs. */
export function readAutomationField(): Reading {
  system ??= open()
  const held: Handle[] = []
  /** Released at the end, whatever happens. */
  const hold = (object: Handle) => {
    if (object) held.push(object)
    return object
  }
  try {
    const element = hold(get(system, SYSTEM.focusedElement))
    return element ? describe(element, hold) : { available: true, isEditable: false }
  } finally {
    for (const object of held.reverse()) call(object, RELEASE, types.release)
  }
}

function describe(element: Handle, hold: (object: Handle) => Handle): Reading {
  const isPassword = getNumber(element, ELEMENT.isPassword) !== 0
  const type = getNumber(element, ELEMENT.controlType)
  const controlType = CONTROL_TYPES.get(type) ?? String(type)
  const className = getText(element, ELEMENT.className)
  const control: Reading = {
    available: true,
    isPassword,
    isEditable: isPassword,
    hasSelection: false,
    controlType,
    controlName: getText(element, ELEMENT.name) || labelOf(element, hold),
    controlId: getText(element, ELEMENT.identifier),
    className,
    processId: getNumber(element, ELEMENT.processId),
    elementRect: rectangleOf(element),
  }
  if (isPassword) return control

  const value = patternOf(element, VALUE_PATTERN, hold)
  if (value) {
    control.isEditable = getNumber(value, VALUE.isReadOnly) === 0
    control.text = getText(value, VALUE.text)
    control.textSource = 'value'
  }
  const text = patternOf(element, TEXT_PATTERN, hold)
  if (!text) return control
  if (!value) {
    const isText = CONTROL_TYPES.has(type) || className === 'TermControl'
    control.isEditable = isText && getNumber(element, ELEMENT.isEnabled) !== 0
    control.textSource = 'text'
  }
  try {
    // Its text has the line breaks that its offsets count.
    return { ...control, ...readCaret(text, hold) }
  } catch {
    return control
  }
}

/** What people see a field called that has no name: its label, else the text before it, and the hint in it. */
function labelOf(element: Handle, hold: (object: Handle) => Handle): string {
  const parts = [
    () => {
      const label = hold(get(element, ELEMENT.label)) || textBefore(element, hold)
      const text = label ? getText(label, ELEMENT.name) : ''
      return text.length > LONGEST_LABEL ? '' : text
    },
    () => getText(element, ELEMENT.helpText),
  ]
  return parts.map(orNothing).filter(Boolean).join(' ')
}

function textBefore(element: Handle, hold: (object: Handle) => Handle): Handle {
  const answer = [0]
  call(hold(get(system ?? 0, SYSTEM.walker)), WALKER.previous, types.getNextTo, element, answer)
  const before = hold(answer[0] ?? 0)
  return before && getNumber(before, ELEMENT.controlType) === TEXT_CONTROL ? before : 0
}

/** Not every program tells this. */
function orNothing(ask: () => string): string {
  try {
    return ask()
  } catch {
    return ''
  }
}

/** What an element answers is only known to be some object: its functions are another interface's. */
function patternOf(element: Handle, { number, type }: typeof TEXT_PATTERN, hold: (object: Handle) => Handle): Handle {
  const pattern = hold(getBy(element, ELEMENT.pattern, number))
  if (!pattern) return 0
  const answer = [0]
  call(pattern, QUERY, types.query, type, answer)
  return hold(answer[0] ?? 0)
}

function readCaret(pattern: Handle, hold: (object: Handle) => Handle): Reading {
  const whole = hold(get(pattern, TEXT.wholeRange))
  const selections = hold(get(pattern, TEXT.selection))
  const hasSelections = selections && getNumber(selections, LIST.length) > 0
  const selection = hasSelections ? hold(getBy(selections, LIST.element, 0)) : 0
  if (!selection) return { text: rangeText(whole) }

  const part = hold(get(whole, RANGE.copy))
  const before = hold(get(whole, RANGE.copy))
  moveEnd(before, END, selection, START)
  if (rangeText(before).length >= LONGEST) {
    // From the beginning of a paragraph, so that a key stroke leaves it where it was.
    const near = hold(get(selection, RANGE.copy))
    moveEnd(near, END, selection, START)
    call(near, RANGE.moveEndBy, types.moveBy, START, CHARACTER, -AROUND_CARET, [0])
    moveEnd(near, END, near, START)
    const paragraph = hold(get(near, RANGE.copy))
    call(paragraph, RANGE.expand, types.change, PARAGRAPH)
    for (const range of [part, before]) moveEnd(range, START, paragraph, START)
    // Some programs know no paragraphs and answer the whole document.
    if (rangeText(before).length >= LONGEST) for (const range of [part, before]) moveEnd(range, START, near, START)
  }
  const compared = [0]
  call(selection, RANGE.compareEnds, types.compare, START, selection, END, compared)
  return {
    text: rangeText(part),
    caretOffset: rangeText(before).length,
    hasSelection: compared[0] !== 0,
    selectedText: rangeText(selection),
    caretRect: caretRectangle(selection, hold),
  }
}

function caretRectangle(selection: Handle, hold: (object: Handle) => Handle) {
  const next = hold(get(selection, RANGE.copy))
  call(next, RANGE.expand, types.change, CHARACTER)
  const list = get(next, RANGE.rectangles)
  if (!list) return null
  const [last, data] = [[-1], [0]]
  lastIndex(list, 1, last)
  openList(list, data)
  const numbers = copyOf(data[0] ?? 0, (last[0] ?? -1) < 3 ? 0 : 32)
  closeList(list)
  freeList(list)
  if (numbers.length === 0) return null
  return { x: numbers.readDoubleLE(0), y: numbers.readDoubleLE(8), width: 1, height: numbers.readDoubleLE(24) }
}

function rectangleOf(element: Handle) {
  const [left = 0, top = 0, right = 0, bottom = 0] = getAll(element, ELEMENT.rectangle)
  return right > left && bottom > top ? { x: left, y: top, width: right - left, height: bottom - top } : null
}

function open(): Handle {
  initialize(0, ANY_THREAD)
  const answer = [0]
  const failure = create(AUTOMATION, 0, IN_THIS_PROCESS, AUTOMATION_INTERFACE, answer)
  if (failure) throw new Error(`UI Automation is missing (${(failure >>> 0).toString(16)})`)
  return answer[0] ?? 0
}

/** An object begins with the address of its functions. */
function call(object: Handle, place: number, type: Parameters<typeof koffi.call>[1], ...values: unknown[]): void {
  const functions = copyOf(object, 8).readBigUInt64LE()
  const address = copyOf(functions + BigInt(place * 8), 8).readBigUInt64LE()
  const failure = koffi.call(address, type, object, ...values)
  if (place !== RELEASE && failure < 0) throw new Error(`UI Automation fails (${(failure >>> 0).toString(16)})`)
}

function get(object: Handle, place: number): Handle {
  const answer = [0]
  call(object, place, types.get, answer)
  return answer[0] ?? 0
}

function getBy(object: Handle, place: number, which: number): Handle {
  const answer = [0]
  call(object, place, types.getBy, which, answer)
  return answer[0] ?? 0
}

function getNumber(object: Handle, place: number): number {
  const answer = [0]
  call(object, place, types.getNumber, answer)
  return answer[0] ?? 0
}

function getAll(object: Handle, place: number): number[] {
  const answer = new Int32Array(4)
  call(object, place, types.getRectangle, answer)
  return [...answer]
}

const getText = (object: Handle, place: number) => taken(get(object, place))
const rangeText = (range: Handle) => taken(getBy(range, RANGE.text, LONGEST))
const moveEnd = (range: Handle, end: number, other: Handle, otherEnd: number) =>
  call(range, RANGE.moveEndTo, types.moveTo, end, other, otherEnd)

function taken(text: Handle): string {
  if (!text) return ''
  const copy = copyOf(text, lengthOfText(text)).toString('utf16le')
  freeText(text)
  return copy
}

/** As Windows lays it out in memory. */
function identifier(text: string): Buffer {
  const [first = '', second = '', third = '', ...rest] = text.split('-')
  const reversed = [first, second, third].map((part) => Buffer.from(part, 'hex').reverse())
  return Buffer.concat([...reversed, Buffer.from(rest.join(''), 'hex')])
}
