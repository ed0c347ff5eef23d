import { clipboard } from 'electron'
import { WINDOW_SIZE } from '../../shared/constants.ts'
import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { PanelSize } from '../../shared/popups/payloads.ts'
import type { DipPoint } from '../../shared/popups/placement.ts'
import { listen } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { definePopup, placePopupNearCursor } from './popup.ts'
import { getPopupI18nStrings } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'
import { screenGeometry } from './screen-geometry.ts'

const log = getLogger('WindowManager')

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

/**
 * The page can measure its text only while the window shows, so the window shows first with its content
 * transparent, then takes the measured size and reveals it.
 */
export function showResultPopup(text: string, autoHideMs = RESULT_AUTO_HIDE_MS, title?: string): void {
  const window = resultPopup.open()
  takePendingResult()
  const cursor = screenGeometry.cursor()
  lastResultCursor = cursor
  placePopupNearCursor(window, WINDOW_SIZE.RESULT_POPUP, cursor)
  const texts = getPopupI18nStrings()
  resultPopup.send('result:prepare', { text, _i18n: title ? { ...texts, resultTitle: title } : texts })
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
  return isRecord(value) && [value.width, value.height].every((side) => Number.isFinite(side) && Number(side) > 0)
}

listen('result:measured', (size: unknown, { sender }) => {
  const window = resultPopup.peek()
  if (!window || sender !== window.webContents || !isPanelSize(size)) return
  if (pendingResult) revealResult(size)
  else if (window.isVisible() && lastResultCursor) placePopupNearCursor(window, size, lastResultCursor)
})

listen('clipboard:copy', async (text: unknown) => {
  if (typeof text !== 'string') return
  try {
    await clipboard.writeText(text)
  } catch (thrown) {
    log.error('Clipboard copy failed', causeOf(thrown))
    // The page already says "Copied".
    resultPopup.send('result:copyFailed', {})
  }
})
