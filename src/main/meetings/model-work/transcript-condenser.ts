import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import { type Instruction, instructionFor } from '../../../shared/language/answer-language.ts'
import { chunkTranscriptByLines } from '../../../shared/meetings/text-chunking.ts'
import type { LlmTask } from '../../language/types.ts'

const MEETING_MAP_CHUNK_CHARS = 6000
const CONDENSE_MAX_TOKENS = 1024
const DEFAULT_MAX_ROUNDS = 3

const TRANSCRIPT_CONDENSE_PROMPT: Instruction = {
  ko: `다음은 긴 회의 전사의 한 구간입니다. 이 구간의 내용을 빠짐없이 간결하게 정리하세요.
- 결정사항, 할 일과 담당자, 날짜·수치, 주요 논의와 의견 차이를 반드시 보존하세요.
- 주요 발언 앞의 [MM:SS] 타임스탬프와 화자 표시는 유지하세요.
- 원문에 없는 내용은 추가하지 마세요. 정리한 내용만 출력하세요.`,
  en: `Shorten this part of a long transcript without leaving anything out: decisions, who does what by when, dates, numbers, and who disagreed. Keep its language, and the [MM:SS] and the speaker of each line. Write only the shortened text.`,
}

/** Whatever answers a text with a text. */
export interface MeetingModel {
  generate(text: string, task: LlmTask): Promise<{ text: string; model?: string }>
}

interface CondensedTranscript {
  text: string
  condensed: boolean
  rounds: number
}

/** The pieces to shorten one by one; none where the transcript fits. */
function planTranscriptCondense(
  transcript: string,
  budgetChars: number,
  chunkChars = MEETING_MAP_CHUNK_CHARS,
): string[] {
  const text = transcript.trim()
  return text.length <= budgetChars ? [] : chunkTranscriptByLines(text, Math.min(chunkChars, budgetChars))
}

function joinCondensedSections(sections: readonly string[]): string {
  return sections.map((section, index) => `### ${index + 1}/${sections.length}\n${section.trim()}`).join('\n\n')
}

/** Lets the model shorten a long transcript piece by piece, and the result again, until it fits. */
export async function condenseTranscriptToBudget(
  model: MeetingModel,
  transcript: string,
  budgetChars: number,
  maxRounds = DEFAULT_MAX_ROUNDS,
): Promise<CondensedTranscript> {
  if (budgetChars <= 0) {
    throw new VyraError(ErrorCode.LLMPromptTooLong, 'No room left for the transcript in the LLM request', {
      budgetChars,
    })
  }
  let text = transcript.trim()
  for (let rounds = 0; ; rounds++) {
    const pieces = planTranscriptCondense(text, budgetChars)
    if (pieces.length === 0) return { text, condensed: rounds > 0, rounds }
    if (rounds === maxRounds) {
      const { length } = text
      const problem = `Transcript is still too long after ${rounds} condense round(s) (${length}/${budgetChars} chars)`
      throw new VyraError(ErrorCode.LLMPromptTooLong, problem, { length, budgetChars })
    }
    const sections: string[] = []
    for (const piece of pieces) {
      const answer = await model.generate(piece, {
        systemPrompt: instructionFor(piece, TRANSCRIPT_CONDENSE_PROMPT),
        temperature: 0.2,
        maxTokens: CONDENSE_MAX_TOKENS,
        halves: true,
      })
      sections.push(answer.text)
    }
    text = joinCondensedSections(sections)
  }
}
