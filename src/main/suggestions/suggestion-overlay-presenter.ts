import type { SuggestionOverlayContent } from '../../shared/popups/payloads.ts'
import type { SuggestionState } from '../../shared/typing/suggestion-state.ts'

export type SuggestionOverlayShowPayload = SuggestionOverlayContent &
  Pick<SuggestionState, 'anchor' | 'anchorKind' | 'appName'>

export interface SuggestionOverlayView {
  show(payload: SuggestionOverlayShowPayload): void
  update(content: SuggestionOverlayContent): void
  hide(): void
  isVisible(): boolean
}

export class SuggestionOverlayPresenter {
  readonly #setPresentationActive: (active: boolean) => void

  constructor(ports: {
    view: SuggestionOverlayView
    setPresentationActive: (active: boolean) => void
    warn: (text: string) => void
  }) {
    this.#setPresentationActive = ports.setPresentationActive
  }

  onUpdated(_state: SuggestionState): void {}
  onCleared(): void {
    this.#setPresentationActive(false)
  }
}

export function createWindowSuggestionOverlayView(): SuggestionOverlayView {
  return { show() {}, update() {}, hide() {}, isVisible: () => false }
}
