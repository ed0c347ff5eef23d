import { requestedText } from '../../shared/dictation/polished-text.ts'
import { compareUnits, keysOf, unitsOf } from '../../shared/dictation/same-words.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { type Instruction, instructionFor } from '../../shared/language/answer-language.ts'
import { textLanguageOf } from '../../shared/language/text-language.ts'
import { chunkTranscriptByLines } from '../../shared/meetings/text-chunking.ts'

const MEETING_MAP_CHUNK_CHARS = 6000
const CONDENSE_MAX_TOKENS = 1024
const DEFAULT_MAX_ROUNDS = 3
const SHORTEST_HALVED = 1000

const CONDENSE_PROMPT: Instruction = {
  ko: `다음은 긴 회의 전사의 한 구간입니다. 이 구간의 내용을 빠짐없이 간결하게 정리하세요.
- 결정사항, 할 일과 담당자, 날짜·수치, 주요 논의와 의견 차이를 반드시 보존하세요.
- 주요 발언 앞의 [MM:SS] 타임스탬프와 화자 표시는 유지하세요.
- 원문에 없는 내용은 추가하지 마세요. 정리한 내용만 출력하세요.`,
  en: `Shorten this part of a long transcript without leaving anything out: decisions, who does what by when, dates, numbers, and who disagreed. Keep its language, and the [MM:SS] and the speaker of each line. Write only the shortened text.`,
}

/** Whatever answers a text with a text. */
export interface MeetingModel {
  generate(
    text: string,
    options: { systemPrompt: string; temperature: number; maxTokens?: number },
  ): Promise<{ text: string; model?: string; isCut?: boolean }>
}

/** For what is kept as it is: nobody would notice that its end is missing. */
export async function writeWhole(model: MeetingModel, ...request: Parameters<MeetingModel['generate']>) {
  const answer = await model.generate(...request)
  const [source, { systemPrompt }] = request
  const text = answer.isCut ? null : requestedText(source, systemPrompt, answer.text)
  if (text !== null && isAbout(source, text)) return { ...answer, text }
  throw new VyraError(ErrorCode.LLMProcessingFailed, 'The model did not write the whole text that it was asked for')
}

/** Tiny models write of meetings that never were. In another language even the right words differ. */
function isAbout(source: string, text: string): boolean {
  if (text.length < SHORTEST_INVENTION || textLanguageOf(source) !== textLanguageOf(text)) return true
  return compareUnits(unitsOf(text), keysOf(unitsOf(source))).share > LEAST_SHARED
}

const SHORTEST_INVENTION = 200
const LEAST_SHARED = 0.1

interface CondensedTranscript {
  text: string
  condensed: boolean
  rounds: number
}

/** The pieces to condense; none when the transcript fits as it is. */
function planTranscriptCondense(transcript: string, budget: number, chunkChars = MEETING_MAP_CHUNK_CHARS): string[] {
  if (transcript.trim().length <= budget) return []
  return chunkTranscriptByLines(transcript, Math.max(1, Math.min(chunkChars, budget)))
}

function joinCondensedSections(sections: readonly string[]): string {
  return sections.map((section, index) => `### ${index + 1}/${sections.length}\n${section.trim()}`).join('\n\n')
}

/** Lets the model sum up the transcript piece by piece, and the result again, until it is short enough. */
export async function condenseTranscriptToBudget(
  model: MeetingModel,
  transcript: string,
  budget: number,
  maxRounds = DEFAULT_MAX_ROUNDS,
): Promise<CondensedTranscript> {
  if (budget <= 0) {
    throw new VyraError(ErrorCode.LLMPromptTooLong, 'No room left for the transcript in the LLM request', {
      budgetChars: budget,
    })
  }
  let text = transcript.trim()
  for (let rounds = 0; ; rounds++) {
    const pieces = planTranscriptCondense(text, budget)
    if (pieces.length === 0) return { text, condensed: rounds > 0, rounds }
    if (rounds === maxRounds) {
      throw new VyraError(
        ErrorCode.LLMPromptTooLong,
        `Transcript is still too long after ${rounds} condense round(s) (${text.length}/${budget} chars)`,
        { length: text.length, budgetChars: budget },
      )
    }
    const sections: string[] = []
    for (let piece = pieces.shift(); piece !== undefined; piece = pieces.shift()) {
      const answer = await model.generate(piece, {
        systemPrompt: instructionFor(piece, CONDENSE_PROMPT),
        temperature: 0.2,
        maxTokens: CONDENSE_MAX_TOKENS,
      })
      const halves = answer.isCut ? chunkTranscriptByLines(piece, piece.length / 2 + 1) : []
      if (halves.length > 1 && piece.length > SHORTEST_HALVED) {
        // All that was said at its end is missing.
        pieces.unshift(...halves)
        continue
      }
      const section = answer.text.trim()
      if (section) sections.push(section)
    }
    if (sections.length === 0) {
      throw new VyraError(ErrorCode.LLMProcessingFailed, 'LLM returned empty sections while condensing the transcript')
    }
    text = joinCondensedSections(sections)
  }
}
