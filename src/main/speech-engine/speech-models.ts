import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { getWhisperModelsDir } from '../system/paths.ts'

const row = (id: string, name: string, sizeBytes: number, accuracy: number, speed: number): WhisperModelInfo => ({
  id,
  name,
  sizeBytes,
  downloaded: false,
  languages: ['auto', 'ko', 'en', 'ja', 'zh'],
  accuracy,
  speed,
})

export const MODEL_CATALOG: readonly WhisperModelInfo[] = [
  row('tiny', 'Tiny', 75_000_000, 1, 5),
  row('base', 'Base', 141_000_000, 2, 4),
  row('small', 'Small', 466_000_000, 3, 3),
  row('medium', 'Medium', 1_500_000_000, 4, 2),
  row('large-v3', 'Large V3', 3_100_000_000, 5, 1),
  row('large-v3-turbo', 'Large V3 Turbo', 1_600_000_000, 5, 3),
]

export function isModelOnDisk(modelId: string): boolean {
  return modelId !== '' && existsSync(join(getWhisperModelsDir(), modelId, 'model.bin'))
}
