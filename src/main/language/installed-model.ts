import type { LlmModelInfo } from '../../shared/language/types.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { configGet, configSet } from '../settings/config-service.ts'

/** They make vectors, no text. */
const WRITES_NOTHING = /embed|minilm|\bbge\b|\be5\b/i
/** It would get the user's words, which are to stay on this machine. */
const IS_ELSEWHERE = /[:-]cloud$/

/** Whoever has the model server already mostly has another model than the one that we would download. */
export function settleForInstalledModel(installed: readonly LlmModelInfo[]): void {
  const chosen = configGet('llmModelId') || CONFIG_DEFAULTS.llmModelId
  const model = installedInstead(
    chosen,
    installed.map(({ name }) => name),
  )
  if (model) configSet('llmModelId', model)
}

/** Nothing where the user has chosen a model, or has ours. The server names the newest first. */
export function installedInstead(chosen: string, installed: readonly string[]): string | undefined {
  if (chosen !== CONFIG_DEFAULTS.llmModelId || installed.includes(chosen)) return undefined
  return installed.find((name) => !WRITES_NOTHING.test(name) && !IS_ELSEWHERE.test(name))
}
