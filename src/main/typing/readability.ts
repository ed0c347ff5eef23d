import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import type { InputTelemetryState } from '../../shared/typing/input-telemetry.ts'
import { type ReadabilityEvidence, recommendAppExclusion } from '../../shared/typing/insights.ts'

const MAX_APPS = 64

/** Remembers in which applications fields can be read, without anything of what they hold. */
export class Readability {
  readonly #apps = new Map<string, ReadabilityEvidence>()

  record(name: string | null, { isPassword, isEditable, textSource, text }: FocusSnapshot): void {
    const appName = name?.trim()
    if (!appName || isPassword) return
    const evidence = this.#apps.get(appName) ?? { appName, samples: 0, readable: 0, unreadable: 0, empty: 0 }
    const [oldest] = this.#apps.keys()
    if (!this.#apps.has(appName) && this.#apps.size >= MAX_APPS && oldest !== undefined) this.#apps.delete(oldest)
    this.#apps.set(appName, evidence)
    evidence.samples += 1
    if (!isEditable || textSource === 'none') evidence.unreadable += 1
    else if (text === '') evidence.empty += 1
    else evidence.readable += 1
  }

  recommend(appName: string | null): InputTelemetryState['exclusionRecommendation'] {
    const evidence = this.#apps.get(appName?.trim() ?? '')
    return evidence ? recommendAppExclusion(evidence) : null
  }

  clear(): void {
    this.#apps.clear()
  }
}
