import type { LlmModelInfo } from '../../shared/language/types.ts'
import { writesText } from '../../shared/language/writing-models.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { configGet } from '../settings/config-service.ts'
import { setAndTell } from '../settings/set-and-tell.ts'

/** It would get the user's words, which are to stay on this machine. */
const IS_ELSEWHERE = /[:-]cloud$/
/** Ours has 9.6 GB. Every dictation would wait for a larger one. */
const LARGEST_BYTES = 10e9

/** Whoever has the model server already mostly has another model than the one that we would download. */
export function settleForInstalledModel(installed: readonly LlmModelInfo[]): void {
  // An online server gets the same setting.
  if (configGet('llmBackend') !== 'local') return
  const model = installedInstead(configGet('llmModelId') || CONFIG_DEFAULTS.llmModelId, installed)
  if (model) setAndTell('llmModelId', model)
}

/** Nothing where the user has chosen a model, or has ours. The server names the newest first. */
export function installedInstead(
  chosen: string,
  installed: readonly Pick<LlmModelInfo, 'name' | 'sizeBytes'>[],
): string | undefined {
  if (chosen !== CONFIG_DEFAULTS.llmModelId || installed.some(({ name }) => name === chosen)) return undefined
  const suits = ({ name, sizeBytes }: Pick<LlmModelInfo, 'name' | 'sizeBytes'>) =>
    sizeBytes <= LARGEST_BYTES && writesText(name) && !IS_ELSEWHERE.test(name)
  return installed.find(suits)?.name
}
