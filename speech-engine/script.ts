import { readFileSync, renameSync, writeFileSync } from 'node:fs'

/**
 * Steers the engine from outside: the JSON file that SPEECH_ENGINE_SCRIPT names. It is read at every
 * request, so it can change at any time and holds across a crash. Models and their downloads are then pretended.
 */
export interface EngineScript {
  /** The text of every final transcription, in place of real recognition. */
  text?: string
  partialText?: string
  /** Writes down what `speakNumbers` says. */
  hearsNumbers?: boolean
  language?: string
  /** What "/uia/focus" answers. */
  focus?: Record<string, unknown>
  /** How long a model's download takes. */
  downloadMs?: number
  gpu?: boolean
  /** Each strikes the next request to its path once, unless it is to stay. */
  faults?: Fault[]
}

export interface Fault {
  path: string
  kind: 'crash' | 'hang' | 'refuse' | 'slow'
  stays?: boolean
  /** For "slow": for a time, or until a file of this path is there. */
  delayMs?: number
  until?: string
  /** For "refuse". */
  status?: number
  body?: string
}

const file = process.env.SPEECH_ENGINE_SCRIPT

/** In one step, since an engine that reads half a script takes it for none. */
export function writeScript(path: string, script: EngineScript): void {
  writeFileSync(`${path}.part`, JSON.stringify(script))
  renameSync(`${path}.part`, path)
}

export function readScript(): EngineScript {
  if (!file) return {}
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}

export function takeFault(path: string): Fault | undefined {
  const script = readScript()
  const fault = script.faults?.find((candidate) => candidate.path === path)
  if (file && fault && !fault.stays) {
    writeScript(file, { ...script, faults: script.faults?.filter((other) => other !== fault) })
  }
  return fault
}
