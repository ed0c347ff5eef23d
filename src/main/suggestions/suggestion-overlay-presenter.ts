import { causeOf } from '../../shared/errors.ts'
import type { SuggestionOverlayContent } from '../../shared/popups/payloads.ts'
import type { SuggestionState } from '../../shared/typing/suggestion-state.ts'
import {
  hideSuggestionOverlay,
  isSuggestionOverlayVisible,
  showSuggestionOverlay,
  updateSuggestionOverlay,
} from '../windows/suggestion-overlay.ts'

type SuggestionOverlayShowPayload = SuggestionOverlayContent &
  Pick<SuggestionState, 'anchor' | 'anchorKind' | 'appName'>

interface SuggestionOverlayView {
  show(payload: SuggestionOverlayShowPayload): void
  update(content: SuggestionOverlayContent): void
  hide(): void
  isVisible(): boolean
}

interface PresenterPorts {
  view: SuggestionOverlayView
  setPresentationActive: (active: boolean) => void
  warn: (text: string) => void
}

/** Shown again, a visible overlay would jump and lose clicks. */
function decideSuggestionOverlayAction(overlayVisible: boolean, shouldPresent: boolean): 'hide' | 'update' | 'show' {
  if (!shouldPresent) return 'hide'
  return overlayVisible ? 'update' : 'show'
}

/** Shows on the screen what the suggestion service says; a window that fails is no matter of the service. */
export class SuggestionOverlayPresenter {
  readonly #ports: PresenterPorts

  constructor(ports: PresenterPorts) {
    this.#ports = ports
  }

  onUpdated(state: SuggestionState): void {
    const { view, setPresentationActive, warn } = this.#ports
    try {
      const isPresented = shouldPresentSuggestion(state)
      setPresentationActive(isPresented)
      const action = decideSuggestionOverlayAction(view.isVisible(), isPresented)
      if (action === 'hide') view.hide()
      else if (action === 'update') view.update(toSuggestionOverlayContent(state))
      else view.show(toSuggestionOverlayShowPayload(state))
    } catch (thrown) {
      warn(`제안 오버레이 표시 실패: ${causeOf(thrown)}`)
    }
  }

  onCleared(): void {
    this.#ports.setPresentationActive(false)
    try {
      this.#ports.view.hide()
    } catch (thrown) {
      this.#ports.warn(`제안 오버레이 숨기기 실패: ${causeOf(thrown)}`)
    }
  }
}

/** Without a place to stand at, nothing is shown. */
function shouldPresentSuggestion(state: SuggestionState): boolean {
  const { anchor, candidates, generating, warmingUp, partialText, notice } = state
  return (
    anchor !== null && (candidates.length > 0 || generating || warmingUp || Boolean(partialText) || notice !== null)
  )
}

function toSuggestionOverlayContent(state: SuggestionState): SuggestionOverlayContent {
  const { candidates, activeIndex, targetTotal, generating, warmingUp, partialText } = state
  const { provenance, correction, notice } = state
  return {
    candidates,
    activeIndex,
    targetTotal,
    generating,
    warmingUp,
    partialText,
    provenance,
    correction,
    notice,
  }
}

function toSuggestionOverlayShowPayload(state: SuggestionState): SuggestionOverlayShowPayload {
  const { anchor, anchorKind, appName } = state
  return { ...toSuggestionOverlayContent(state), anchor, anchorKind, appName }
}

export function createWindowSuggestionOverlayView(): SuggestionOverlayView {
  return {
    show: showSuggestionOverlay,
    update: updateSuggestionOverlay,
    hide: hideSuggestionOverlay,
    isVisible: isSuggestionOverlayVisible,
  }
}
