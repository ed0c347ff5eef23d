import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'
import { TYPO_CHECK_SYSTEM_PROMPT } from '../language/typing-prompts.ts'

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
  const lines = [
    ...(before ? ['[앞 문맥]', before.slice(-PREVIOUS_CHARS), ''] : []),
    '[검사할 문장]',
    collapseBlanks(sentence).trim(),
    ...(hints.length > 0 ? ['', '[한영 자판 변환 참고]', ...hints] : []),
  ]
  return { systemPrompt: `${SUGGESTION_NO_THINK_PREFIX}\n${TYPO_CHECK_SYSTEM_PROMPT}`, text: lines.join('\n') }
}
