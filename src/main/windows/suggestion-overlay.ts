import type { BrowserWindow } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import type { BindingPlatform } from '../../shared/keys/display.ts'
import type {
  SuggestionKeyHints,
  SuggestionOverlayContent,
  SuggestionOverlayPayload,
  SuggestionUpdatePayload,
} from '../../shared/popups/payloads.ts'
import {
  type AnchoredPanelPlacement,
  type AnchorKind,
  fitAnchoredPanel,
  placeAnchoredPanel,
  type Rectangle,
} from '../../shared/popups/placement.ts'
import { readKeySigns } from '../keys/key-signs.ts'
import { configGet, loadKeyBindings } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { definePopup, setPopupBounds } from './popup.ts'
import { getPopupI18nStrings, getPopupTranslator } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'
import { screenGeometry } from './screen-geometry.ts'
import { heightOfContent, SUGGESTION_PANEL_SIZE, suggestionKeyHints } from './suggestion-panel.ts'

type SuggestionOverlayRequest = SuggestionOverlayContent & {
  /** Physical pixels, as the focused field reports it. */
  anchor: Rectangle | null
  anchorKind?: AnchorKind
  appName: string | null
}

const log = getLogger('WindowManager')

const overlay = definePopup(
  () => ({ name: 'suggestion-overlay', bounds: SUGGESTION_PANEL_SIZE, beforeLoad: applyMouseMode }),
  { onCreated: () => log.info('SuggestionOverlay window created'), onClosed: endPresentation },
)

/** Fixed from a show to the next hide: streamed updates must not move the panel under the user's eyes. */
let placement: AnchoredPanelPlacement | undefined
let currentBounds: Rectangle | undefined

export function showSuggestionOverlay(request: SuggestionOverlayRequest): void {
  const window = overlay.open()
  placement = placeAnchoredPanel(screenGeometry, request.anchor, request.anchorKind ?? null, SUGGESTION_PANEL_SIZE)
  currentBounds = undefined
  fitWindow(request, () => overlay.send('suggestionPopup:show', showPayload(request)))
  presentPopup(window, 'screen-saver')
}

export function updateSuggestionOverlay(content: SuggestionOverlayContent): void {
  if (!overlay.peek()) return
  const payload: SuggestionUpdatePayload = {
    ...content,
    targetTotal: content.targetTotal ?? content.candidates.length,
    _keyHints: buildSuggestionKeyHints(),
  }
  fitWindow(content, () => overlay.send('suggestionPopup:update', payload))
}

export function hideSuggestionOverlay(): void {
  endPresentation()
  overlay.send('suggestionPopup:hide', {})
  overlay.peek()?.hide()
}

export const isSuggestionOverlayVisible = overlay.isVisible

/** After a change of `suggestionOverlayInteractive`. */
export function applySuggestionOverlayConfig(): void {
  const window = overlay.peek()
  if (window) applyMouseMode(window)
}

function buildSuggestionKeyHints(): SuggestionKeyHints {
  const platform: BindingPlatform =
    process.platform === 'darwin' || process.platform === 'win32' ? process.platform : 'linux'
  return suggestionKeyHints(loadKeyBindings(), platform, getPopupTranslator(), readKeySigns())
}

function showPayload(request: SuggestionOverlayRequest): SuggestionOverlayPayload {
  return {
    candidates: request.candidates,
    activeIndex: request.activeIndex,
    targetTotal: request.targetTotal ?? request.candidates.length,
    generating: request.generating === true,
    warmingUp: request.warmingUp === true,
    partialText: request.partialText ?? null,
    provenance: request.provenance ?? null,
    correction: request.correction ?? null,
    notice: request.notice ?? null,
    appName: request.appName,
    _i18n: getPopupI18nStrings(),
    _keyHints: buildSuggestionKeyHints(),
  }
}

/** The window is never smaller than what is drawn in it: it grows before the message and shrinks after it. */
function fitWindow(content: SuggestionOverlayContent, deliver: () => void): void {
  if (!placement) {
    deliver()
    return
  }
  const bounds = fitAnchoredPanel(placement, heightOfContent(content))
  if (currentBounds && bounds.height < currentBounds.height) {
    deliver()
    applyBounds(bounds)
  } else {
    applyBounds(bounds)
    deliver()
  }
}

function applyBounds(bounds: Rectangle): void {
  const window = overlay.peek()
  if (!window || currentBounds?.height === bounds.height) return
  currentBounds = bounds
  setPopupBounds(window, bounds)
}

function endPresentation(): void {
  placement = undefined
  currentBounds = undefined
}

function applyMouseMode(window: BrowserWindow): void {
  try {
    if (configGet('suggestionOverlayInteractive')) window.setIgnoreMouseEvents(false)
    else window.setIgnoreMouseEvents(true, { forward: true })
  } catch (thrown) {
    log.warn(`SuggestionOverlay 마우스 모드 적용 실패: ${causeOf(thrown)}`)
  }
}
