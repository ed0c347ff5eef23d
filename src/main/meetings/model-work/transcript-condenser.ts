import { type Instruction, instructionFor } from '../../../shared/language/answer-language.ts'
import type { LlmTask } from '../../language/types.ts'

const CONDENSE_MAX_TOKENS = 1024
const DEFAULT_MAX_ROUNDS = 3
/** What a model can't shorten any more without leaving something out. */
const LEAST_SHORTENED = 0.8

const CONDENSE_PROMPT: Instruction = {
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
  rounds: number
}

/**
 * Lets the model sum up a long transcript, and the result again, until it is short enough. What stays longer holds
 * only what mustn't get lost; whoever goes on with it asks for it in parts.
 */
export async function condenseTranscript(
  model: MeetingModel,
  transcript: string,
  budget: number,
  maxRounds = DEFAULT_MAX_ROUNDS,
): Promise<CondensedTranscript> {
  let text = transcript.trim()
  let rounds = 0
  for (let share = 0; text.length > budget && rounds < maxRounds && share < LEAST_SHORTENED; rounds++) {
    const systemPrompt = instructionFor(text, CONDENSE_PROMPT)
    const answer = await model.generate(text, {
      systemPrompt,
      temperature: 0.2,
      maxTokens: CONDENSE_MAX_TOKENS,
      halves: 'text',
    })
    share = answer.text.length / text.length
    text = answer.text.trim()
  }
  return { text, rounds }
}
