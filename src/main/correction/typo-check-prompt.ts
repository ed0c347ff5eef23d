import { instructionFor } from '../../shared/language/answer-language.ts'
import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import { hidePrivateNumbers } from '../../shared/typing/text/private-numbers.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'
import { TYPO_CHECK_PROMPTS } from '../language/typing-prompts.ts'

const PREVIOUS_CHARS = 200

export function buildTypoCheckPrompt({
  sentence,
  previous,
  hints,
}: {
  sentence: string
  previous: string
  hints: readonly string[]
}): {
  systemPrompt: string
  text: string
} {
  const before = collapseBlanks(previous).trim()
  const texts = instructionFor(`${before} ${sentence}`, TYPO_CHECK_PROMPTS)
  const lines = [
    ...(before ? [texts.before, before.slice(-PREVIOUS_CHARS), ''] : []),
    texts.sentence,
    collapseBlanks(sentence).trim(),
    ...(hints.length > 0 ? ['', texts.hints, ...hints] : []),
  ]
  return { systemPrompt: `${SUGGESTION_NO_THINK_PREFIX}\n${texts.system}`, text: hidePrivateNumbers(lines.join('\n')) }
}
