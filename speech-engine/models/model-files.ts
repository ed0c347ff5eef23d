import { closeSync, existsSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'

/** Whisper's models by the names that its public home gives them. */
const MODELS = ['tiny', 'base', 'small', 'medium', 'large-v3', 'large-v3-turbo']
const MAGIC = 0x67676d6c

const WHISPER = 'ggerganov/whisper.cpp'
const SPEAKERS = {
  segmentation: ['csukuangfj/sherpa-onnx-pyannote-segmentation-3-0', 'model.onnx'],
  embedding: ['csukuangfj/speaker-embedding-models', '3dspeaker_speech_eres2net_base_sv_zh-cn_3dspeaker_16k.onnx'],
} as const

/** The home of the models, or a mirror with the same paths. */
const home = () => process.env.SPEECH_MODELS_URL ?? 'https://huggingface.co'

export interface ModelAddresses {
  /** A few lines with the file's size and digest. */
  description: string
  file: string
}

export function addressesOf(modelId: string): ModelAddresses {
  return addressesIn(WHISPER, `ggml-${knownModel(modelId)}.bin`)
}

function addressesIn(collection: string, name: string): ModelAddresses {
  const base = `${home()}/${collection}`
  return { description: `${base}/raw/main/${name}`, file: `${base}/resolve/main/${name}` }
}

/** What tells speakers apart: where somebody speaks, and whose voice it is. */
export function speakerModel(folder: string, part: keyof typeof SPEAKERS) {
  const [collection, name] = SPEAKERS[part]
  return { path: join(folder, `speaker-${part}`, 'model.onnx'), addresses: addressesIn(collection, name) }
}

/** The name under which the model that comes with the program is loaded. */
const BUILT_IN = 'built-in'
const BUILT_IN_FILE = join(import.meta.dirname, '../../resources/whisper/whisper-base-q8_0.bin')

export const isModelBuiltIn = () => existsSync(BUILT_IN_FILE)

export function modelFile(folder: string, modelId: string): string {
  if (modelId === BUILT_IN) return BUILT_IN_FILE
  return join(folder, knownModel(modelId), 'model.bin')
}

/** A name from a request becomes a path and an address. */
function knownModel(modelId: string): string {
  if (!MODELS.includes(modelId)) throw new Error(`There is no speech model "${modelId}"`)
  return modelId
}

/** Other engines have kept models of another kind in the same place. */
export function holdsModel(path: string): boolean {
  const start = Buffer.alloc(4)
  try {
    const file = openSync(path, 'r')
    readSync(file, start)
    closeSync(file)
  } catch {
    return false
  }
  return start.readUInt32LE() === MAGIC
}
