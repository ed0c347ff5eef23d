import { configGet } from '../settings/config-service.ts'

/** Read from the settings at every use: a change takes hold at the next key. */

export function isObservationWanted(): boolean {
  return (
    configGet('inputTelemetryPaused') !== true &&
    (configGet('inputTelemetryEnabled') === true || isCorrectionOn() || configGet('suggestionEnabled') === true)
  )
}

/** Whether input is counted; the user has to have agreed. */
export function isCollecting(): boolean {
  return configGet('inputTelemetryEnabled') === true && configGet('inputTelemetryPaused') !== true
}

export function mayLearn(): boolean {
  return configGet('inputLearnTypedText') === true
}

export function isCorrectionOn(): boolean {
  return configGet('typoAutoCorrectEnabled') !== false
}
