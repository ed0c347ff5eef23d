import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { FileTranscriptionResult } from '../../shared/meetings/meetings.ts'
import { asWrittenLine, endAtSentences } from '../../shared/speech/sentences.ts'
import type { TranscriptionResult } from '../../shared/speech/types.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../audio/wav.ts'
import {
  getTranscriptGlossaryService,
  type TranscriptGlossaryService,
} from '../dictionary/transcript-glossary-service.ts'
import { getSTTManager, type STTManager } from '../speech/stt-manager.ts'
import { getLogger } from '../system/logger.ts'
import { collapseRepeatedSegments, collapseRepeats, isDegenerateTranscript } from './repetition.ts'

const ENGINE_FAILURES: readonly number[] = [ErrorCode.STTTranscriptionFailed, ErrorCode.STTSidecarCommunicationFailed]

const log = getLogger('FileTranscriptionService')

export interface ChunkSpeech {
  recogniser: Pick<STTManager, 'transcribe'>
  glossary: Pick<TranscriptGlossaryService, 'correct'>
}

type Segments = FileTranscriptionResult['segments']

/** Makes one text of chunks that are recognised one after another. */
export class ChunkTranscriber {
  readonly texts: string[] = []
  readonly #segments: Segments = []
  /** Chunks that came without times, each as one segment. */
  readonly #whole: Segments = []
  readonly #language: string
  readonly #speech: ChunkSpeech

  constructor(
    language: string,
    speech: ChunkSpeech = { recogniser: getSTTManager(), glossary: getTranscriptGlossaryService() },
  ) {
    this.#language = language
    this.#speech = speech
  }

  /** With times for all that was said, or for nothing. */
  get segments(): Segments {
    if (this.#segments.length === 0) return []
    return endAtSentences([...this.#segments, ...this.#whole].sort((one, other) => one.start - other.start))
  }

  /** Answers the chunk's text; empty when nobody spoke. */
  async add(pcm: Uint8Array, startSec: number, name: string): Promise<string> {
    const heard = await this.#recognise(pcm)
    const raw = asWrittenLine(heard?.text?.trim() ?? '', heard?.language || undefined)
    if (isDegenerateTranscript(raw)) log.warn(`청크 ${name}: 반복 루프 감지`)
    const text = this.#correct(collapseRepeats(raw))
    if (!heard || !text) return ''
    this.texts.push(text)
    if (heard.segments.length === 0) {
      const end = startSec + pcm.length / PCM16_MONO_16K_BYTES_PER_SECOND
      this.#whole.push({ text, start: startSec, end, confidence: 0 })
    }
    for (const segment of collapseRepeatedSegments(heard.segments)) {
      this.#segments.push({
        text: this.#correct(segment.text),
        start: segment.start + startSec,
        end: segment.end + startSec,
        confidence: segment.confidence,
      })
    }
    return text
  }

  /** Null for silence, which some recognisers call a failure: it mustn't cost the rest of the file. */
  async #recognise(pcm: Uint8Array, isRepeated = false): Promise<TranscriptionResult | null> {
    if (pcm.length === 0) return null
    try {
      // No hints, neither the words before nor the user's own: where several people speak, Whisper loses sentences by them.
      const options = { language: this.#language, vadFilter: true, listensLonger: true }
      return await this.#speech.recogniser.transcribe(pcm, options)
    } catch (thrown) {
      if (thrown instanceof VyraError && thrown.code === ErrorCode.STTNoAudioData) return null
      // An engine that has died comes back by itself, and hours of work would be lost with it.
      if (!isRepeated && thrown instanceof VyraError && ENGINE_FAILURES.includes(thrown.code)) {
        return this.#recognise(pcm, true)
      }
      throw thrown
    }
  }

  #correct(text: string): string {
    return this.#speech.glossary.correct(text).text
  }
}
