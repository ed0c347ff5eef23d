import type { HearingOptions, Recogniser, Transcript } from '../recogniser.ts'
import { canRecognise, recognise } from './pocketsphinx.ts'

export const canHearEnglish = canRecognise

/** Needs no download and knows English only: for the time until a Whisper model is there. */
export class EnglishRecogniser implements Recogniser {
  readonly name = 'PocketSphinx, English only'
  readonly usesGraphicsCard = false
  readonly #isQuick: boolean

  constructor(isQuick = false) {
    this.#isQuick = isQuick
  }

  async hear(pcm: Buffer, { isPartial, caller }: HearingOptions): Promise<Transcript> {
    const segments = await recognise(pcm, this.#isQuick || isPartial, caller)
    return { text: segments.map(({ text }) => text).join(' '), segments, language: 'en' }
  }

  close(): void {}
}
