import { configGet } from '../settings/config-service.ts'

/** What the user has agreed to. Read from the settings at every use: a change takes hold at the next key. */

export function isObservationWanted(): boolean {
  return (
    !configGet('inputTelemetryPaused') &&
    (configGet('inputTelemetryEnabled') || isCorrectionOn() || areSuggestionsEnabled())
  )
}

/** Whether input is counted, and what is typed may be read beyond the moment. */
export function isCollecting(): boolean {
  return configGet('inputTelemetryEnabled') && !configGet('inputTelemetryPaused')
}

export function mayLearn(): boolean {
  return configGet('inputLearnTypedText')
}

export function isCorrectionOn(): boolean {
  return configGet('typoAutoCorrectEnabled')
}

export function mayModelCorrect(): boolean {
  return configGet('typoAutoCorrectUseModel')
}

export function areSuggestionsEnabled(): boolean {
  return configGet('suggestionEnabled')
}
