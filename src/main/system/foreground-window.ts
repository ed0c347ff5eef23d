import { win32 } from 'node:path'
import { causeOf } from '../../shared/errors.ts'
import type { ScreenRectangle } from '../../shared/typing/typed-context.ts'
import type { ForegroundWindowInfo } from './foreground-window-info.ts'
import { type ForeignFunctions, loadForeignFunctions } from './foreign-functions.ts'
import { getLogger } from './logger.ts'
import { steadyNow } from './steady-clock.ts'
import { bindLastInputTick } from './win32/input-state.ts'
import { x11ForegroundWindow } from './x11/foreground.ts'

const log = getLogger('win32-foreground')

const PROCESS_QUERY_LIMITED_INFORMATION = 0x1000
const WM_NULL = 0
const WM_GETFONT = 0x31
const WM_CANCELMODE = 0x1f
const GUI_INMENUMODE = 4
const WM_IME_CONTROL = 0x283
const IMC_GETCONVERSIONMODE = 1
const IME_CMODE_NATIVE = 1
const SMTO_NORMAL = 0
const SMTO_ABORTIFHUNG = 2
/** Programs of the Microsoft Store draw into it, in a frame that belongs to a program of Windows. */
const STORE_CONTENT = 'Windows.UI.Core.CoreWindow'
const TITLE_LENGTH = 512
const PATH_LENGTH = 1024
const IME_TIMEOUT_MS = 8
const IME_CACHE_MS = 400
/** Windows gives the ids of ended processes to new ones, so a path is believed for this long only. */
const PATH_CACHE_MS = 5000
const PATH_CACHE_SIZE = 256

type Windows = ReturnType<typeof bind>
let binding: Windows | null | undefined
let lastInput: ReturnType<typeof bindLastInputTick> | null | undefined
let imeAnswer: { window: number; isKorean: boolean | null; at: number } | undefined
const processPaths = new Map<number, { path: string; at: number }>()

/** Null without a foreground window, on systems that don't tell, and on any failure. */
export function getForegroundWindowInfo(): ForegroundWindowInfo | null {
  if (process.platform === 'linux') return x11ForegroundWindow()
  const windows = bindWindows()
  if (!windows) return null
  try {
    const hwnd = windows.getForegroundWindow()
    if (!hwnd) return null
    const content = windows.findWindowEx(hwnd, 0, STORE_CONTENT, null)
    const processId = [0]
    windows.getWindowThreadProcessId(content || hwnd, processId)
    const id = processId[0] ?? 0
    const appPath = id > 0 ? imagePathOf(windows, id) : null
    return {
      hwnd: Number(hwnd),
      title: titleOf(windows, hwnd),
      processId: id,
      appName: appPath === null ? '' : win32.basename(appPath),
      appPath,
      bounds: boundsOf(windows, hwnd),
    }
  } catch (thrown) {
    log.warn(`포그라운드 창 조회 실패: ${causeOf(thrown)}`)
    return null
  }
}

/** Whether the foreground window takes messages in that time; the question waits on a thread of its own. */
export async function foregroundWindowAnswers(patienceMs: number): Promise<boolean | null> {
  const windows = bindWindows()
  const window = windows?.getForegroundWindow()
  if (!windows || !window) return null
  return new Promise((resolve) => {
    const answer = (failure: unknown, hasAnswered: number | bigint) => resolve(failure ? null : Boolean(hasAnswered))
    windows.sendMessageTimeout.async(window, WM_NULL, 0, 0, SMTO_NORMAL, patienceMs, [0], answer)
  })
}

/**
 * Windows drops keys for a program with higher rights, and says that they were sent. It refuses
 * messages to it as well; this one asks for a font and changes nothing.
 */
export function isForegroundOutOfReach(): boolean {
  const windows = bindWindows()
  const window = windows?.getForegroundWindow()
  return Boolean(windows && window && !windows.postMessage(window, WM_GETFONT, 0, 0))
}

/** An Alt key that is pressed alone opens a menu, which then takes all keys. Answers whether there was one. */
export function closeForegroundMenu(): boolean {
  const windows = bindWindows()
  const window = windows?.getForegroundWindow()
  if (!windows || !window) return false
  const { flags = 0, hwndMenuOwner } = readGuiThread(windows, window) ?? {}
  return (flags & GUI_INMENUMODE) !== 0 && Boolean(windows.postMessage(hwndMenuOwner || window, WM_CANCELMODE, 0, 0))
}

/** Whether the focused window's input method writes Hangul now; null when this can't be told. */
export function isForegroundKoreanIme(windowHandle?: number | null): boolean | null {
  const windows = bindWindows()
  if (!windows) return null
  try {
    const window = windowHandle && windowHandle > 0 ? windowHandle : Number(windows.getForegroundWindow())
    if (!window) return null
    const now = steadyNow()
    if (imeAnswer?.window === window && now - imeAnswer.at < IME_CACHE_MS) return imeAnswer.isKorean
    const isKorean = readKoreanMode(windows, window)
    imeAnswer = { window, isKorean, at: now }
    return isKorean
  } catch {
    return null
  }
}

/** The system's tick of the last user input: good only for telling two readings apart. */
export function getLastNativeInputTick(): number | null {
  if (lastInput === null || process.platform !== 'win32') return null
  try {
    lastInput ??= bindLastInputTick()
    return lastInput()
  } catch (thrown) {
    return giveUpLastInput(thrown)
  }
}

function giveUpLastInput(thrown: unknown): null {
  log.warn(`Windows 입력 시각 조회 실패: ${causeOf(thrown)}`)
  lastInput = null
  return null
}

function titleOf(windows: Windows, hwnd: Handle): string {
  const buffer = Buffer.alloc(TITLE_LENGTH * 2)
  const length = windows.getWindowText(hwnd, buffer, TITLE_LENGTH)
  return length > 0 ? wideText(buffer, length) : ''
}

function boundsOf(windows: Windows, hwnd: Handle): ScreenRectangle | null {
  const rect: { left?: number; top?: number; right?: number; bottom?: number } = {}
  if (!windows.getWindowRect(hwnd, rect)) return null
  const { left = 0, top = 0, right = 0, bottom = 0 } = rect
  return { x: left, y: top, width: right - left, height: bottom - top }
}

function imagePathOf(windows: Windows, processId: number): string | null {
  const now = steadyNow()
  const known = processPaths.get(processId)
  if (known && now - known.at < PATH_CACHE_MS) return known.path
  const path = readImagePath(windows, processId)
  processPaths.delete(processId)
  if (path === null) return null
  const [oldest] = processPaths.keys()
  if (oldest !== undefined && processPaths.size >= PATH_CACHE_SIZE) processPaths.delete(oldest)
  processPaths.set(processId, { path, at: now })
  return path
}

function readImagePath(windows: Windows, processId: number): string | null {
  const process = windows.openProcess(PROCESS_QUERY_LIMITED_INFORMATION, 0, processId)
  if (!process) return null
  try {
    const buffer = Buffer.alloc(PATH_LENGTH * 2)
    const length = [PATH_LENGTH]
    return windows.queryFullProcessImageName(process, 0, buffer, length) ? wideText(buffer, length[0] ?? 0) : null
  } finally {
    windows.closeHandle(process)
  }
}

interface GuiThread {
  cbSize: number
  flags?: number
  hwndFocus?: Handle
  hwndActive?: Handle
  hwndMenuOwner?: Handle
}

function readGuiThread(windows: Windows, window: Handle): GuiThread | null {
  const thread = windows.getWindowThreadProcessId(window, [0])
  const gui: GuiThread = { cbSize: windows.guiThreadInfoSize }
  return thread > 0 && windows.getGuiThreadInfo(thread, gui) ? gui : null
}

function readKoreanMode(windows: Windows, window: number): boolean | null {
  const gui = readGuiThread(windows, window)
  const target = gui?.hwndFocus || gui?.hwndActive || window
  const imeWindow = windows.getDefaultImeWindow(target)
  if (!imeWindow) return null
  const mode = [0]
  const answered = windows.sendMessageTimeout(
    imeWindow,
    WM_IME_CONTROL,
    IMC_GETCONVERSIONMODE,
    0,
    SMTO_ABORTIFHUNG,
    IME_TIMEOUT_MS,
    mode,
  )
  return answered ? (Number(mode[0]) & IME_CMODE_NATIVE) !== 0 : null
}

function wideText(buffer: Buffer, length: number): string {
  const text = buffer.toString('utf16le', 0, length * 2)
  const end = text.indexOf('\0')
  return end < 0 ? text : text.slice(0, end)
}

function bindWindows(): Windows | null {
  if (binding !== undefined) return binding
  binding = null
  if (process.platform !== 'win32') return null
  try {
    binding = bind(loadForeignFunctions())
  } catch (thrown) {
    log.warn(`Windows 인터페이스 사용 불가 — 포그라운드 정보 없이 계속합니다: ${causeOf(thrown)}`)
  }
  return binding
}

/** Handles are plain numbers here: they are compared and handed on, never followed. */
type Handle = number | bigint

function bind(foreign: ForeignFunctions) {
  const user32 = foreign.load('user32.dll')
  const kernel32 = foreign.load('kernel32.dll')
  const imm32 = foreign.load('imm32.dll')
  const rect = foreign.struct({ left: 'int32_t', top: 'int32_t', right: 'int32_t', bottom: 'int32_t' })
  const guiThreadInfo = foreign.struct('VYRA_GUITHREADINFO', {
    cbSize: 'uint32_t',
    flags: 'uint32_t',
    hwndActive: 'uintptr_t',
    hwndFocus: 'uintptr_t',
    hwndCapture: 'uintptr_t',
    hwndMenuOwner: 'uintptr_t',
    hwndMoveSize: 'uintptr_t',
    hwndCaret: 'uintptr_t',
    rcCaretLeft: 'int32_t',
    rcCaretTop: 'int32_t',
    rcCaretRight: 'int32_t',
    rcCaretBottom: 'int32_t',
  })
  const outRect = foreign.out(foreign.pointer(rect))
  const inOutGui = foreign.inout(foreign.pointer(guiThreadInfo))
  return {
    guiThreadInfoSize: foreign.sizeof(guiThreadInfo),
    getForegroundWindow: user32.func('uintptr_t __stdcall GetForegroundWindow()') as () => Handle,
    findWindowEx: user32.func(
      'uintptr_t __stdcall FindWindowExW(uintptr_t parent, uintptr_t after, str16 kind, str16 title)',
    ) as (parent: Handle, after: Handle, kind: string, title: string | null) => Handle,
    getWindowText: user32.func('int __stdcall GetWindowTextW(uintptr_t window, void *text, int length)'),
    getWindowThreadProcessId: user32.func(
      'uint32_t __stdcall GetWindowThreadProcessId(uintptr_t window, _Out_ uint32_t *processId)',
    ),
    getGuiThreadInfo: user32.func('__stdcall', 'GetGUIThreadInfo', 'int', ['uint32_t', inOutGui]),
    getWindowRect: user32.func('__stdcall', 'GetWindowRect', 'int', ['uintptr_t', outRect]),
    sendMessageTimeout: user32.func(
      'intptr_t __stdcall SendMessageTimeoutW(uintptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam, uint32_t flags, uint32_t timeout, _Out_ uintptr_t *result)',
    ),
    postMessage: user32.func(
      'int __stdcall PostMessageW(uintptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
    ),
    getDefaultImeWindow: imm32.func('uintptr_t __stdcall ImmGetDefaultIMEWnd(uintptr_t window)'),
    openProcess: kernel32.func('uintptr_t __stdcall OpenProcess(uint32_t access, int inherit, uint32_t processId)'),
    queryFullProcessImageName: kernel32.func(
      'int __stdcall QueryFullProcessImageNameW(uintptr_t process, uint32_t flags, void *path, _Inout_ uint32_t *length)',
    ),
    closeHandle: kernel32.func('int __stdcall CloseHandle(uintptr_t handle)'),
  }
}
