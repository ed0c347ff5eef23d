import { type Instruction, instructionFor } from '../../shared/language/answer-language.ts'
import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import { hidePrivateNumbers } from '../../shared/typing/text/private-numbers.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'

const PREVIOUS_CHARS = 200

/** For a sentence, and what may help: the text before it, and what its letters are on the other keyboard. */
const TYPO_CHECK_PROMPTS: Instruction<Record<'system' | 'before' | 'sentence' | 'hints', string>> = {
  ko: {
    system:
      '[검사할 문장]에서 잘못 친 글자, 빠지거나 겹친 글자, 틀린 맞춤법, 한영 자판 오타(예: ㅗ디ㅐ => hello, dkssud => 안녕)처럼 명백한 오타만 찾으세요. 띄어쓰기, 문장 부호, 말투, 단어 선택, 이름, 줄임말은 고치지 마세요. 오타마다 한 줄에 "틀린단어 => 고친단어"로 쓰고, 없으면 "없음"만 쓰세요.',
    before: '[앞 문맥]',
    sentence: '[검사할 문장]',
    hints: '[한영 자판 변환 참고]',
  },
  en: {
    system:
      'Find only the obvious typing mistakes in the [Sentence]: wrong, missing or doubled letters, misspelt words, and words typed on the other keyboard (ㅗ디ㅐ => hello, dkssud => 안녕). Leave punctuation, wording, names and abbreviations alone. Write each on a line as "wrong => right", or only "none".',
    before: '[Before it]',
    sentence: '[Sentence]',
    hints: '[On the other keyboard]',
  },
}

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
