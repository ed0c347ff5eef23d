import { causeOf, ErrorCode, VyraError } from '../../../shared/errors.ts'
import { loadForeignFunctions } from '../foreign-functions.ts'
import { getLogger } from '../logger.ts'

const log = getLogger('win32-send-input')

const INPUT_KEYBOARD = 1
const KEYEVENTF_KEYUP = 2
const KEYEVENTF_UNICODE = 4
const VK_TO_SCAN_CODE = 0
const VK_BACK = 8
const VK_RETURN = 13
const VK_CONTROL = 17
const VK_HANGUL = 21
const VK_SPACE = 32
const VK_C = 67
const VK_V = 86
const VK_UNASSIGNED = 0xe8
const LINE_FEED = 10

/** The `INPUT` structure of a 64-bit or 32-bit Windows: its size, and where its union begins. */
const INPUT_LAYOUT = process.arch === 'ia32' ? { size: 28, union: 4 } : { size: 40, union: 8 }

type SendInput = (count: number, events: Buffer, elementSize: number) => number

interface Binding {
  sendInput: SendInput
  scanCodeOf(vk: number): number
}

interface KeyEvent {
  vk: number
  scan: number
  flags: number
}

let binding: Binding | null | undefined

export function isWin32SendInputAvailable(): boolean {
  return bindSendInput() !== null
}

/** In one batch, so that the modifier is never held while the program waits. */
function sendWin32KeyChord(modifierVk: number, vk: number): boolean {
  return send('chord', () => chord(modifierVk, vk))
}

/** A deletion goes out with it: a key that the user types between the two would land in front of the text. */
export function sendWin32PasteChord(deleteCount = 0): boolean {
  return send('chord', () => [...repeated(wholeCount(deleteCount), VK_BACK), ...chord(VK_CONTROL, VK_V)])
}

export function sendWin32CopyChord(): boolean {
  return sendWin32KeyChord(VK_CONTROL, VK_C)
}

export function sendWin32SpaceKey(): boolean {
  return send('space', () => keyPair(VK_SPACE))
}

/** Changes between Korean and English. */
export function sendWin32KoreanModeKey(): boolean {
  return send('mode key', () => keyPair(VK_HANGUL))
}

/** Means nothing to any program, and still counts as a key that was pressed. */
export function sendWin32IdleKey(): boolean {
  return send('idle key', () => keyPair(VK_UNASSIGNED))
}

export function sendWin32Backspaces(count: number): boolean {
  const whole = wholeCount(count)
  return whole === 0 || send('backspace', () => repeated(whole, VK_BACK))
}

export function sendWin32UnicodeText(text: string): boolean {
  return text === '' || send('KEYEVENTF_UNICODE', () => characterPairs(text))
}

/** Deletes before the caret and types in one batch; a committed composition costs a Space and its deletion. */
export function sendWin32UnicodeReplacement(
  deleteCount: number,
  text: string,
  { commitComposition = false }: { commitComposition?: boolean } = {},
): boolean {
  const count = wholeCount(deleteCount)
  if (count === 0 && text === '') return true
  const commits = commitComposition && count > 0 ? 1 : 0
  return send('atomic replacement', () => [
    ...repeated(commits, VK_SPACE),
    ...repeated(count + commits, VK_BACK),
    ...characterPairs(text),
  ])
}

/**
 * False when nothing was sent, so that another way may be tried. A batch that was accepted in part is
 * an error and never sent again: its first keys have arrived, and would arrive twice.
 */
function send(kind: string, build: () => readonly KeyEvent[]): boolean {
  const sendInput = bindSendInput()?.sendInput
  if (!sendInput) return false
  let events: Buffer
  let count: number
  try {
    const keys = build()
    count = keys.length
    events = encodeInputEvents(keys)
  } catch (thrown) {
    log.warn(`SendInput(${kind}) 실행 실패: ${causeOf(thrown)}`)
    return false
  }
  const sent = attempt(() => sendInput(count, events, INPUT_LAYOUT.size))
  if (sent === count) return true
  if (sent === 0) return false
  throw simulationFailure(`SendInput inserted ${sent}/${count} events; retry blocked to preserve existing input`)
}

function attempt(call: () => number): number {
  try {
    return call()
  } catch (thrown) {
    throw simulationFailure(`SendInput failed with an unknown insertion result; retry blocked: ${causeOf(thrown)}`)
  }
}

function simulationFailure(message: string): VyraError {
  return new VyraError(ErrorCode.TextInsertKeySimulationFailed, message)
}

function encodeInputEvents(keys: readonly KeyEvent[]): Buffer {
  const { size, union } = INPUT_LAYOUT
  const buffer = Buffer.alloc(keys.length * size)
  keys.forEach(({ vk, scan, flags }, index) => {
    const start = index * size
    buffer.writeUInt32LE(INPUT_KEYBOARD, start)
    buffer.writeUInt16LE(vk, start + union)
    buffer.writeUInt16LE(scan, start + union + 2)
    buffer.writeUInt32LE(flags, start + union + 4)
  })
  return buffer
}

function chord(modifierVk: number, vk: number): KeyEvent[] {
  const [modifierDown, modifierUp] = keyPair(modifierVk)
  return [modifierDown, ...keyPair(vk), modifierUp]
}

/** Remote desktops drop keys without a scan code. */
function keyPair(vk: number): [KeyEvent, KeyEvent] {
  const scan = bindSendInput()?.scanCodeOf(vk) ?? 0
  return [
    { vk, scan, flags: 0 },
    { vk, scan, flags: KEYEVENTF_KEYUP },
  ]
}

function repeated(count: number, vk: number): KeyEvent[] {
  return Array.from({ length: count }, () => keyPair(vk)).flat()
}

/** One pair a code unit. Line breaks are the Enter key: many editors drop them as characters. */
function characterPairs(text: string): KeyEvent[] {
  const events: KeyEvent[] = []
  const typed = text.replace(/\r\n?/g, '\n')
  for (let index = 0; index < typed.length; index += 1) {
    const scan = typed.charCodeAt(index)
    if (scan === LINE_FEED) events.push(...keyPair(VK_RETURN))
    else
      events.push(
        { vk: 0, scan, flags: KEYEVENTF_UNICODE },
        { vk: 0, scan, flags: KEYEVENTF_UNICODE | KEYEVENTF_KEYUP },
      )
  }
  return events
}

function wholeCount(count: number): number {
  return Math.max(0, Math.trunc(count))
}

function bindSendInput(): Binding | null {
  if (binding !== undefined) return binding
  binding = null
  if (process.platform !== 'win32') return null
  try {
    const user32 = loadForeignFunctions().load('user32.dll')
    const mapVirtualKey = user32.func('uint32_t __stdcall MapVirtualKeyW(uint32_t code, uint32_t kind)')
    binding = {
      sendInput: user32.func('uint32_t __stdcall SendInput(uint32_t count, void *events, int32_t size)') as SendInput,
      scanCodeOf: (vk) => mapVirtualKey(vk, VK_TO_SCAN_CODE),
    }
  } catch (thrown) {
    log.warn(`SendInput 바인딩 로드 실패 — 키보드 자동화 라이브러리 경로 사용: ${causeOf(thrown)}`)
  }
  return binding
}
