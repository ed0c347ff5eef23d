import { EventEmitter } from 'node:events'
import type {
  InputActivityEvent,
  InputPrivacyReceipt,
  InputTelemetryState,
} from '../../shared/typing/input-telemetry.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

interface InputTelemetryEvents {
  'typed-context': [context: TypedContext]
  'state-changed': [state: InputTelemetryState]
  activity: [activity: InputActivityEvent]
}

/** The observation of typing isn't part of this version: nothing is read, counted or learned. */
export class InputTelemetryService extends EventEmitter<InputTelemetryEvents> {
  readonly isRunning: boolean = false
  readonly lastContext: TypedContext | null = null
  readonly lastKeyAt: number = 0
  readonly inputRevision: number = 0

  start(): void {}
  stop(): void {}
  applyConfig(): void {}
  dispose(): void {
    this.removeAllListeners()
  }

  expectProgrammaticKeys(_count: number, _lifetimeMs = 3000): void {}
  expectProgrammaticInsert(_text: string): () => void {
    return () => {}
  }
  applyProgrammaticReplacement(_deleteCount: number, _insertText: string, _baseLength: number): void {}
  currentTerminalPrefixLength(): number {
    return 0
  }
  setSuggestionPresentationActive(_active: boolean): void {}
  recordExternalText(_text: string, _meta: { appName?: string; windowTitle?: string; source: string }): void {}

  getState(): InputTelemetryState {
    return {
      enabled: false,
      paused: false,
      running: false,
      learnTypedText: false,
      excludedApps: [],
      appName: null,
      windowTitle: null,
      bridgeReason: 'not available',
      bridgeAvailable: false,
      lastSnapshotAt: 0,
      lastSnapshot: null,
      exclusionRecommendation: null,
    }
  }

  getPrivacyReceipt(): InputPrivacyReceipt {
    return {
      localOnly: true,
      rawKeyContentStored: false,
      retention: { activityDays: 30, typingSamplesDays: 30, suggestionDays: 30, personalPhrases: 'until-deleted' },
      counts: { activityBuckets: 0, typingSamples: 0, personalPhrases: 0, suggestions: 0 },
    }
  }
}

let service: InputTelemetryService | undefined
export function getInputTelemetryService(): InputTelemetryService {
  service ??= new InputTelemetryService()
  return service
}
