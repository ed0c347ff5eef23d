import { typoRegionStart } from '../../shared/correction/text-surroundings.ts'
import { analyzeWritingContext } from '../../shared/typing/text/writing-context.ts'
import { buildTypoCheckPrompt } from './typo-check-prompt.ts'

export interface ModelGeneration {
  generate(
    prompt: string,
    options: { model: string; systemPrompt: string; maxTokens: number; signal: AbortSignal },
  ): AsyncIterable<string>
}

const MODEL_CHECK_MAX_TOKENS = 48
const MOST_ANSWER_CHARS = 400

/** What the model says of the last words; null once the signal is aborted. */
export async function askModelForTypos(
  port: ModelGeneration,
  {
    model,
    prefix,
    hints,
    signal,
  }: {
    model: string
    prefix: string
    hints: readonly string[]
    signal: AbortSignal
  },
): Promise<string | null> {
  const regionStart = typoRegionStart(prefix)
  const { earlierText, lastSentence, currentSentence } = analyzeWritingContext(prefix.slice(0, regionStart))
  const { systemPrompt, text } = buildTypoCheckPrompt({
    sentence: prefix.slice(regionStart),
    previous: [earlierText, lastSentence, currentSentence].filter(Boolean).join(' '),
    hints,
  })
  let answer = ''
  for await (const chunk of port.generate(text, { model, systemPrompt, maxTokens: MODEL_CHECK_MAX_TOKENS, signal })) {
    answer += chunk
    if (signal.aborted || answer.length > MOST_ANSWER_CHARS) break
  }
  return signal.aborted ? null : answer
}
