import { EventEmitter } from 'node:events'
import type { SuggestionState } from '../../shared/typing/suggestion-state.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypoProposer } from '../correction/typo-correction-service.ts'
import { configGet } from '../settings/config-service.ts'

interface SuggestionEvents {
  updated: [state: SuggestionState]
  cleared: [event: { reason: string }]
  'state-changed': [state: SuggestionState]
}

/** Typing suggestions aren't part of this version: none is ever made. */
export class SuggestionService extends EventEmitter<SuggestionEvents> {
  readonly isPresentationActive: boolean = false
  readonly isOverlayOrCaptureActive: boolean = false

  handleTypingContext(_context: TypedContext): void {}
  setTypoProposer(_proposer: TypoProposer | null): void {}
  warmModel(): string | null {
    return null
  }
  async accept(_index?: number, _options?: { wordOnly?: boolean }): Promise<void> {}
  next(): void {}
  previous(): void {}
  dismiss(_reason: 'dismissed' | 'stale' | 'excluded-app'): void {}
  handleInputConsentChanged(): void {}
  dispose(): void {
    this.removeAllListeners()
  }

  getState(): SuggestionState {
    return {
      enabled: false,
      modelId: null,
      modelAvailable: false,
      visible: false,
      generating: false,
      warmingUp: false,
      partialText: null,
      candidates: [],
      activeIndex: 0,
      targetTotal: 0,
      anchor: null,
      anchorKind: null,
      appName: null,
      updatedAt: Date.now(),
      lastSkipReason: 'disabled',
      requestsToday: 0,
      coolingDown: false,
      dailyBudget: 500,
      lastLatencyMs: null,
      triggerDelayMs: 600,
      minPrefixChars: 8,
      requestTimeoutMs: 8000,
      notice: null,
      learnTypedText: configGet('inputLearnTypedText') === true,
      telemetryEnabled: configGet('inputTelemetryEnabled') === true,
      overlayInteractive: configGet('suggestionOverlayInteractive') !== false,
      typoAutoCorrect: configGet('typoAutoCorrectEnabled') !== false,
      provenance: null,
      correction: null,
    }
  }
}

let service: SuggestionService | undefined
export function getSuggestionService(): SuggestionService {
  service ??= new SuggestionService()
  return service
}
