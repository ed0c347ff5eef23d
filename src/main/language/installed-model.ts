import type { LlmModelInfo } from '../../shared/language/types.ts'
import { isSameModelFamily, writesText } from '../../shared/language/writing-models.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { configGet } from '../settings/config-service.ts'

/** It would get the user's words, which are to stay on this machine. */
const IS_ELSEWHERE = /[:-]cloud$/
const WRITES_CODE = /code/i
/** Ours has 9.6 GB. Every dictation would wait for a larger one. */
const LARGEST_BYTES = 10e9

type Installed = readonly Pick<LlmModelInfo, 'name' | 'sizeBytes'>[]

let installed: Installed = []

export function noteInstalledModels(models: Installed): void {
  installed = models
}

/** The local server's model that does the work. Whoever had the server already mostly has another one than ours. */
export function getLocalModelId(): string {
  const chosen = configGet('llmModelId') || CONFIG_DEFAULTS.llmModelId
  return chosen === CONFIG_DEFAULTS.llmModelId ? installedInstead(chosen, installed) : chosen
}

/** Itself where nothing suits. The server names the newest first. */
export function installedInstead(missing: string, models: Installed): string {
  if (models.some(({ name }) => name === missing)) return missing
  const suiting = models.filter(
    ({ name, sizeBytes }) =>
      sizeBytes <= LARGEST_BYTES && writesText(name) && !WRITES_CODE.test(name) && !IS_ELSEWHERE.test(name),
  )
  return (suiting.find(({ name }) => isSameModelFamily(name, missing)) ?? suiting[0])?.name ?? missing
}
