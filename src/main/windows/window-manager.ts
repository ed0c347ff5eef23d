import { clipboard } from 'electron'
import { WINDOW_SIZE } from '../../shared/constants.ts'
import { causeOf } from '../../shared/errors.ts'
import type {
  HistoryPickerEntry,
  PanelSize,
  PickerCommand,
  PickerKey,
  TipState,
  TipStatePayload,
} from '../../shared/popups/payloads.ts'
import type { DipPoint } from '../../shared/popups/placement.ts'
import { listen } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { definePopup, type Popup, placePopupNearCursor } from './popup.ts'
import { getPopupI18nStrings } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'
import { screenGeometry } from './screen-geometry.ts'
import { isTrustedIpcSender } from './web-contents-hardening.ts'

const log = getLogger('WindowManager')

// Recording tip

const TIP_SIZE = { width: 320, height: 110 }

const recordingTip = definePopup(() => ({ name: 'recording-tip', bounds: WINDOW_SIZE.RECORDING_TIP }), {
  onCreated: () => log.info('RecordingTip window created'),
})

type TipDetails = Partial<Omit<TipStatePayload, '_i18n' | 'state'>>

export function showRecordingTip(state: TipState, details?: TipDetails): void {
  const window = recordingTip.open()
  placePopupNearCursor(window, TIP_SIZE)
  updateRecordingTipState(state, details)
  presentPopup(window, 'screen-saver')
  const loading = window.webContents.isLoading()
  log.debug(`RecordingTip presented: state=${state} visible=${window.isVisible()} loading=${loading}`)
}

/** Neither moves nor shows the tip. */
export function updateRecordingTipState(state: TipState, details?: TipDetails): void {
  if (!recordingTip.peek()) return
  recordingTip.send('window:tipStateChanged', { state, _i18n: getPopupI18nStrings(), ...details })
}

/** An error that ends a session before recording began has no tip on the screen yet: it brings one up. */
export function showRecordingTipError(errorMessage: string): void {
  const show = recordingTip.isVisible() ? updateRecordingTipState : showRecordingTip
  show('error', { errorMessage })
}

export function hideRecordingTip(): void {
  recordingTip.peek()?.hide()
}

export function sendAudioLevelToTip(level: number): void {
  recordingTip.send('zared:audioLevel', { level })
}

export function sendPartialTranscriptToTip(text: string): void {
  recordingTip.send('zared:partialTranscript', { text })
}

// Result popup: its page can measure its text only while the window shows, so the window shows first with
// its content transparent, then takes the measured size and reveals it.

const RESULT_AUTO_HIDE_MS = 5000
const MEASURING_LIMIT_MS = 400

interface PendingResult {
  autoHideMs: number
  cursor: DipPoint
  fallback: NodeJS.Timeout
}

let pendingResult: PendingResult | undefined
let lastResultCursor: DipPoint | undefined

const resultPopup = definePopup(() => ({ name: 'result-popup', bounds: WINDOW_SIZE.RESULT_POPUP }), {
  onCreated: () => log.info('ResultPopup window created'),
  onClosed: takePendingResult,
})

export function showResultPopup(text: string, autoHideMs = RESULT_AUTO_HIDE_MS): void {
  const window = resultPopup.open()
  takePendingResult()
  const cursor = screenGeometry().cursor()
  lastResultCursor = cursor
  placePopupNearCursor(window, WINDOW_SIZE.RESULT_POPUP, cursor)
  resultPopup.send('result:prepare', { text, _i18n: getPopupI18nStrings() })
  presentPopup(window)
  const fallback = setTimeout(revealResult, MEASURING_LIMIT_MS)
  fallback.unref()
  pendingResult = { autoHideMs, cursor, fallback }
}

export function hideResultPopup(): void {
  takePendingResult()
  lastResultCursor = undefined
  resultPopup.peek()?.hide()
}

function takePendingResult(): PendingResult | undefined {
  const pending = pendingResult
  pendingResult = undefined
  clearTimeout(pending?.fallback)
  return pending
}

function revealResult(size?: PanelSize): void {
  const pending = takePendingResult()
  const window = resultPopup.peek()
  if (!pending || !window) return
  if (size) placePopupNearCursor(window, size, pending.cursor)
  presentPopup(window)
  resultPopup.send('result:show', { autoHideMs: pending.autoHideMs })
}

function isPanelSize(value: unknown): value is PanelSize {
  if (typeof value !== 'object' || value === null) return false
  const { width, height } = value as Partial<PanelSize>
  return [width, height].every((side) => Number.isFinite(side) && (side as number) > 0)
}

listen('result:measured', (size: unknown, { sender }) => {
  const window = resultPopup.peek()
  if (!window || sender !== window.webContents || !isPanelSize(size)) return
  if (pendingResult) revealResult(size)
  else if (window.isVisible() && lastResultCursor) placePopupNearCursor(window, size, lastResultCursor)
})

listen('clipboard:copy', async (text: unknown, event) => {
  if (!isTrustedIpcSender(event) || typeof text !== 'string') return
  try {
    await clipboard.writeText(text)
  } catch (thrown) {
    log.error('Clipboard copy failed', causeOf(thrown))
    // The page already says "Copied".
    resultPopup.send('result:copyFailed', {})
  }
})

// Pickers

/** The page needs this long to fade out. */
const PICKER_FADE_MS = 150

const PICKER_ROW_HEIGHT = 40
/** Title and hint rows with the panel's insets and borders. */
const PICKER_FRAME_HEIGHT = 78
const PICKER_EMPTY_HEIGHT = 56

function pickerSize(width: number, highest: number, items: number, fixedRows = 0) {
  const body = items === 0 ? PICKER_EMPTY_HEIGHT : items * PICKER_ROW_HEIGHT
  return { width, height: Math.min(PICKER_FRAME_HEIGHT + fixedRows * PICKER_ROW_HEIGHT + body, highest) }
}

const historyPickerSize = (entries: number) => pickerSize(380, 500, entries)
/** Its first row, "no command", is always there. */
const commandPickerSize = (commands: number) => pickerSize(340, 420, commands, 1)

export type PickerKind = 'history' | 'command'

let historyHideTimer: NodeJS.Timeout | undefined
let commandHideTimer: NodeJS.Timeout | undefined
let reportLostPicker: (kind: PickerKind) => void = () => {}

/** Tells of a picker whose page or window is gone, so that nothing goes on waiting for its choice. */
export function onPickerLost(listener: (kind: PickerKind) => void): void {
  reportLostPicker = listener
}

const historyPopup = definePopup(() => ({ name: 'history-popup', bounds: { width: 360, height: 400 } }), {
  onCreated: () => log.info('HistoryPopup window created'),
  onPageGone: () => reportLostPicker('history'),
  onClosed() {
    clearTimeout(historyHideTimer)
    reportLostPicker('history')
  },
})
const commandPopup = definePopup(() => ({ name: 'command-popup', bounds: commandPickerSize(0) }), {
  onPageGone: () => reportLostPicker('command'),
  onClosed() {
    clearTimeout(commandHideTimer)
    reportLostPicker('command')
  },
})

export function showHistoryPopup(entries: HistoryPickerEntry[]): void {
  clearTimeout(historyHideTimer)
  const window = historyPopup.open()
  placePopupNearCursor(window, historyPickerSize(entries.length))
  historyPopup.send('history:showItems', { entries, _i18n: getPopupI18nStrings() })
  presentPopup(window)
  historyPopup.send('history:show', {})
}

export function showCommandPopup(commands: PickerCommand[], activeId: string | null): void {
  clearTimeout(commandHideTimer)
  const window = commandPopup.open()
  placePopupNearCursor(window, commandPickerSize(commands.length))
  commandPopup.send('command:showItems', { commands, activeId, _i18n: getPopupI18nStrings() })
  presentPopup(window)
  commandPopup.send('command:show', {})
}

export function hideHistoryPopup(): void {
  clearTimeout(historyHideTimer)
  historyPopup.send('history:hide', {})
  historyHideTimer = hideAfterFade(historyPopup)
}

export function hideCommandPopup(): void {
  clearTimeout(commandHideTimer)
  commandPopup.send('command:hide', {})
  commandHideTimer = hideAfterFade(commandPopup)
}

function hideAfterFade(popup: Popup): NodeJS.Timeout | undefined {
  return popup.peek() && setTimeout(() => popup.peek()?.hide(), PICKER_FADE_MS)
}

export const isHistoryPopupVisible = historyPopup.isVisible
export const isCommandPopupVisible = commandPopup.isVisible
export const peekHistoryPopupWindow = historyPopup.peek
export const peekCommandPopupWindow = commandPopup.peek

export function sendKeyToHistoryPopup(key: PickerKey): void {
  if (historyPopup.isVisible()) historyPopup.send('history:keyEvent', { key })
}

export function sendKeyToCommandPopup(key: PickerKey): void {
  if (commandPopup.isVisible()) commandPopup.send('command:keyEvent', { key })
}
