import { globalShortcut, type IpcMainEvent } from 'electron'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import {
  COUNTED_OVERLAY_STRINGS,
  OVERLAY_STRING_KEYS,
  type OverlayStrings,
} from '../../shared/screen-reading/overlay-messages.ts'
import { listen } from '../ipc/handle.ts'
import type { KeyBindingTriggerEvent } from '../keys/binding-trigger.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { onPlainEscape, pressEscape } from '../keys/plain-escape.ts'
import { getTTSPlaybackService } from '../speech-output/tts-playback-service.ts'
import { getLogger } from '../system/logger.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { showResultPopup } from '../windows/result-popup.ts'
import {
  onScreenOcrOverlayLost,
  peekScreenOcrOverlayWindow,
  sendToScreenOcrOverlay,
} from '../windows/screen-ocr-overlay.ts'
import { createOverlayPort } from './overlay-port.ts'
import type { OverlayRequest } from './screen-ocr-actions.ts'
import { initScreenOcrService } from './screen-ocr-service.ts'
import { createScreenOcrDeps, removeForgottenPictures } from './shell-adapters.ts'

const log = getLogger('ScreenOcrWiring')

const ERROR_AUTO_HIDE_MS = 5000

function screenOcrOverlayStrings(): OverlayStrings {
  const translate = getPopupTranslator()
  return Object.fromEntries([
    ...OVERLAY_STRING_KEYS.map((key) => [key, translate(`screenOcr.${key}`)]),
    ...COUNTED_OVERLAY_STRINGS.map((key) => [`${key}One`, translate(`screenOcr.${key}`, { count: 1 })]),
  ]) as OverlayStrings
}

/** Joins the capture to its hotkey, to Escape, to the displays and to its page. The answer undoes all of it. */
export function initScreenOcr(): () => Promise<void> {
  removeForgottenPictures()
  const overlay = createOverlayPort()
  const escapeKey = holdEscape(() => {
    pressEscape('shortcut')
    service.close()
  })
  const service = initScreenOcrService(
    createScreenOcrDeps(
      overlay,
      (kind) => getPopupTranslator()(kind === 'pdf' ? 'screenOcr.dialog.savePdf' : 'screenOcr.dialog.saveImage'),
      screenOcrOverlayStrings,
      { enter: () => escapeKey.dialogOpened(), leave: () => escapeKey.dialogClosed() },
    ),
  )

  const onTriggered = ({ type, actionId }: KeyBindingTriggerEvent) => {
    // Where nothing can read, the settings offer no shortcut, and its keys do nothing.
    if (type !== 'pressed' || actionId !== 'screen-ocr' || !service.isSupported()) return
    service.toggle().catch(reportFailedStart)
  }
  getKeyBindingService().on('triggered', onTriggered)
  const onSpoken = () => sendToScreenOcrOverlay('screenOcr:spoken', {})
  getTTSPlaybackService().on('finished', onSpoken)
  service.on('opened', () => escapeKey.overlayOpened())
  service.on('closed', () => escapeKey.overlayClosed())

  const stopWatching = [
    listen('screenOcr:ready', (message: unknown, event) => {
      if (!isFromOverlay(event) || !isRecord(message)) return
      if (typeof message.sessionId === 'string') overlay.notifyReady(message.sessionId)
    }),
    listen('screenOcr:dismiss', (_message, event) => {
      if (isFromOverlay(event)) service.close()
    }),
    listen('screenOcr:request', (message: unknown, event) => {
      if (!isFromOverlay(event) || !isRecord(message)) return
      const { sessionId, requestId, request } = message
      if (typeof sessionId !== 'string' || typeof requestId !== 'number' || !isOverlayRequest(request)) return
      void service.handleRequest(sessionId, requestId, request)
    }),
    // The system's shortcut is taken only once there is an overlay to close.
    onPlainEscape('frozen-screen', () => service.isOpen || service.abandonStart()),
    // A window without its page would only cover what is below it.
    onScreenOcrOverlayLost(() => service.close()),
  ]

  return async () => {
    getKeyBindingService().off('triggered', onTriggered)
    getTTSPlaybackService().off('finished', onSpoken)
    for (const stop of stopWatching) stop()
    await service.dispose()
    removeForgottenPictures()
  }
}

function reportFailedStart(thrown: unknown): void {
  log.error(`Screen OCR start failed: ${causeOf(thrown)}`)
  const isUnavailable = thrown instanceof VyraError && thrown.code === ErrorCode.ScreenOcrUnavailable
  const t = getPopupTranslator()
  const text = t(isUnavailable ? 'screenOcr.errorUnavailable' : 'screenOcr.errorCapture')
  showResultPopup(text, ERROR_AUTO_HIDE_MS, t('keybinding.action.screenOcr'))
}

function isFromOverlay({ sender }: IpcMainEvent): boolean {
  const window = peekScreenOcrOverlayWindow()
  return window !== undefined && sender === window.webContents
}

function isOverlayRequest(request: unknown): request is OverlayRequest {
  return isRecord(request) && typeof request.type === 'string'
}

/**
 * Escape closes the overlay whichever window has the focus. It is taken from the other programs only
 * while the overlay is open, and left to a save dialog.
 */
function holdEscape(close: () => void) {
  let isHeld = false
  let isOverlayOpen = false
  let dialogDepth = 0

  const sync = () => {
    const isWanted = isOverlayOpen && dialogDepth === 0
    if (isWanted === isHeld) return
    isHeld = false
    if (!isWanted) {
      globalShortcut.unregister('Escape')
      return
    }
    try {
      isHeld = globalShortcut.register('Escape', close)
    } catch (thrown) {
      log.warn(`Escape capture failed: ${causeOf(thrown)}`)
    }
  }
  const change = (apply: () => void) => () => {
    apply()
    sync()
  }
  return {
    overlayOpened: change(() => {
      isOverlayOpen = true
    }),
    overlayClosed: change(() => {
      isOverlayOpen = false
    }),
    dialogOpened: change(() => {
      dialogDepth += 1
    }),
    dialogClosed: change(() => {
      dialogDepth = Math.max(0, dialogDepth - 1)
    }),
  }
}
