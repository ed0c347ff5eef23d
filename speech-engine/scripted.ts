import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { BYTES_PER_SECOND } from './loudness.ts'
import type { Transfer } from './models/model-downloads.ts'
import type { Recogniser } from './recogniser.ts'
import { readScript } from './script.ts'
import type { Turn } from './speakers/diarization.ts'
import { hearNumbers } from './spoken-numbers.ts'

/** What a pretended download reports. */
const MODEL_BYTES = 1_600_000_000
const STEPS = 20

/** Answers what the script says. */
export function scriptedRecogniser(): Recogniser {
  return {
    name: 'a script',
    usesGraphicsCard: false,
    async hear(pcm, options) {
      const script = readScript()
      const duration = pcm.length / BYTES_PER_SECOND
      if (script.hearsNumbers) {
        const segments = hearNumbers(pcm)
        return { text: segments.map((segment) => segment.text).join(' '), segments, language: script.language }
      }
      const text = options.isPartial ? (script.partialText ?? script.text) : script.text
      const { language } = script
      const said = text ?? `The speech engine got ${duration.toFixed(1)} seconds of audio.`
      const segments = said ? [{ text: said, start: 0, end: duration, avg_logprob: -0.1 }] : []
      return { text: said, segments, language }
    },
    close() {},
  }
}

/** One speaker for each ten seconds, in turn. */
export function scriptedTurns(wav: Buffer, speakers: number): Turn[] {
  const duration = (wav.length - 44) / BYTES_PER_SECOND
  return Array.from({ length: Math.ceil(duration / 10) }, (_, turn) => ({
    start: turn * 10,
    end: Math.min(duration, turn * 10 + 10),
    speaker: turn % (speakers || 2),
  }))
}

/** Puts a few letters in the model's place, after the time that the script says. */
export function scriptedTransfer(path: string): Transfer {
  return async (signal, tell) => {
    for (let step = 1; step <= STEPS; step++) {
      await delay((readScript().downloadMs ?? 2_000) / STEPS, undefined, { signal })
      tell({ downloaded: (MODEL_BYTES * step) / STEPS, total: MODEL_BYTES })
    }
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, 'A script needs no model.\n')
  }
}
