import type { LlmModelInfo } from '../../shared/language/types.ts'
import { isSameModelFamily } from '../../shared/language/writing-models.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

interface RecommendedModel {
  id: string
  name: string
  /** As the server's own library states it. */
  gigabytes: number
  description: TextKey
}

/** The first one is what the program is set to use. */
export const RECOMMENDED_MODELS: readonly RecommendedModel[] = [
  { id: 'gemma4:e4b', name: 'Gemma 4 (E4B)', gigabytes: 9.6, description: 'ollamaGuide.model.gemma4e4b' },
  { id: 'llama3.2:3b', name: 'Llama 3.2 (3B)', gigabytes: 2, description: 'ollamaGuide.model.llama32' },
  { id: 'qwen2.5:3b', name: 'Qwen 2.5 (3B)', gigabytes: 1.9, description: 'ollamaGuide.model.qwen25' },
  { id: 'phi4', name: 'Phi 4', gigabytes: 9.1, description: 'ollamaGuide.model.phi4' },
]

/** A model that is named without a tag is its "latest". */
export function isInstalled(modelName: string, installed: readonly Pick<LlmModelInfo, 'name'>[]): boolean {
  return installed.some(({ name }) => name === modelName || name === `${modelName}:latest`)
}

/** The installed model that stands for a recommended one: itself, or else another variant of it. */
export function findInstalledVariant(id: string, installed: readonly Pick<LlmModelInfo, 'name'>[]): string | undefined {
  const names = installed.map(({ name }) => name)
  return names.find((name) => name === id) ?? names.find((name) => isSameModelFamily(name, id))
}
