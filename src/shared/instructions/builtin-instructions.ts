import { languageName, textLanguageOf } from '../language/text-language.ts'
import type { Translate } from '../texts/text-key.ts'
import type { CustomInstruction } from './instruction-policy.ts'
import { composeInstructionPipelinePrompt } from './instruction-template.ts'

type BuiltinInstruction = Omit<CustomInstruction, 'isBuiltin' | 'createdAt' | 'updatedAt'>

const CLEAN_SPEECH = 'builtin-clean-speech'
const EXPLAIN_CODE = 'builtin-explain-code'

/** The presets that every account has. Their ids never change: voice commands and the cloud name them. */
const BUILTIN_INSTRUCTIONS: readonly BuiltinInstruction[] = [
  {
    id: CLEAN_SPEECH,
    name: '구어·추임새·중복 정리',
    description: '어·음·아 추임새, 말 바꾸기, 불필요한 중복 표현을 제거하고 원래 말투(반말·존댓말) 유지',
    icon: 'AutoFixHigh',
    order: 0,
    prompt: `다음 음성 받아쓰기 텍스트에서 구어 군더더기와 음성 인식 오류를 정리해 읽기 좋은 문장으로 다듬어주세요.
1. 화자의 원래 말투(반말·해요체·합쇼체)는 절대 바꾸지 말고 그대로 유지하세요.
2. 무의미한 추임새('어', '음', '아', '그', '뭐', '막', '저기' 등)는 제거하되, 추임새 자체를 예시로 언급한 표현('어라든가 아라든가' 등)은 유지하세요.
3. 말하다가 고쳐 말한 부분('검색 아니 검색이 아니라 타이핑' → '타이핑')은 취소한 앞부분을 지우고 최종 의도만 남기세요.
4. 의미 중복('쓸데없는 의미없는' → '불필요한')과 같은 구절 반복은 한 번만 남기고 간결하게 정리하세요.
5. 문맥상 명백한 음성 인식 동음이의어 오인식('PC' 문맥의 '스시/피씨' → 'PC')과 구어 어미('~하면은' → '~하면', '예를 들자면은' → '예를 들어')를 바로잡으세요.
정리된 텍스트만 출력하세요.`,
  },
  {
    id: 'builtin-translate',
    name: '번역',
    description: '텍스트를 다른 언어로 번역',
    icon: 'Translate',
    order: 1,
    prompt: `다음 텍스트를 {{targetLanguage}}로 번역해주세요.
자연스럽고 정확한 번역만 출력하세요.`,
  },
  {
    id: 'builtin-summarize',
    name: '요약',
    description: '핵심 내용을 3줄 이내로 요약',
    icon: 'Summarize',
    order: 2,
    prompt: `다음 텍스트의 핵심 내용을 3줄 이내로 요약해주세요.
요약문만 출력하세요.`,
  },
  {
    id: 'builtin-formal',
    name: '전문 리라이트',
    description: '격식 있는 비즈니스 문체로 변환',
    icon: 'Business',
    order: 3,
    prompt: `다음 텍스트를 격식 있는 비즈니스 문체로 다시 작성해주세요.
원래 의미를 유지하면서 전문적인 톤으로 변환하세요.
다시 작성된 텍스트만 출력하세요.`,
  },
  {
    id: EXPLAIN_CODE,
    name: '코드 설명',
    description: '코드를 한국어로 설명',
    icon: 'Code',
    order: 4,
    prompt: `다음 코드를 한국어로 설명해주세요.
각 부분이 무엇을 하는지 간결하게 설명하세요.`,
  },
  {
    id: 'builtin-free-prompt',
    name: '자유 프롬프트',
    description: '직접 프롬프트를 입력',
    icon: 'Edit',
    order: 5,
    prompt: '{{userPrompt}}',
  },
]

/** What an unchanged preset tells the model about a text that isn't Korean. */
const PROMPTS_IN_ENGLISH: Readonly<Record<string, string>> = {
  [CLEAN_SPEECH]:
    'Correct this dictated text: spelling, punctuation, fillers, repeated words and what the speaker took back. Keep the rest and the tone. Write only the corrected text.',
  'builtin-translate':
    'Translate this text into {{targetLanguage}}, naturally and exactly. Write only the translation.',
  'builtin-summarize': 'Sum up this text in three lines at most, in its own language. Write only the summary.',
  'builtin-formal':
    'Write this text anew in a formal business style, in its own language. Keep its meaning. Write only the new text.',
}

/** `locale` is the program's language: code has none in which it could be explained. */
function englishPromptOf(id: string, locale: string): string | undefined {
  if (id !== EXPLAIN_CODE) return PROMPTS_IN_ENGLISH[id]
  return `Explain this code in ${languageName(locale)}. Say briefly what each part does.`
}

/** What an unchanged preset asks for, in the language of the text. */
export function builtinPrompt(id: string, text: string, locale = ''): string {
  const prompt = getBuiltinInstructionDefaultPrompt(id) ?? ''
  const isKorean = (id === EXPLAIN_CODE ? locale : textLanguageOf(text)) === 'ko'
  return (isKorean ? undefined : englishPromptOf(id, locale)) ?? prompt
}

/** What a model is told to do with a text: one instruction, or several in a row. */
export function promptForText(instructions: readonly CustomInstruction[], text: string, locale: string): string {
  const prompts = instructions.map(({ id, prompt }) =>
    prompt === getBuiltinInstructionDefaultPrompt(id) ? builtinPrompt(id, text, locale) : prompt,
  )
  return composeInstructionPipelinePrompt(prompts, text)
}

/** Without an instruction, and with the preset that says the same, a text is only written better. */
export function isPolishing([first, ...others]: readonly CustomInstruction[]): boolean {
  if (!first) return true
  const { id, prompt } = first
  return others.length === 0 && id === CLEAN_SPEECH && prompt === getBuiltinInstructionDefaultPrompt(id)
}

/** The prompt as the user reads and changes it: an unchanged preset speaks the program's language. */
export function promptToEdit({ id, prompt }: Pick<CustomInstruction, 'id' | 'prompt'>, locale: string): string {
  if (locale === 'ko' || prompt !== getBuiltinInstructionDefaultPrompt(id)) return prompt
  return englishPromptOf(id, locale) ?? prompt
}

/** What to store for it: a preset that reads as it always did stays unchanged. */
export function editedPrompt(id: string, text: string, locale: string): string {
  const original = getBuiltinInstructionDefaultPrompt(id)
  return original !== null && text === promptToEdit({ id, prompt: original }, locale) ? original : text
}

export function createBuiltinInstructions(now: number): CustomInstruction[] {
  return BUILTIN_INSTRUCTIONS.map((preset) => ({ ...preset, isBuiltin: true, createdAt: now, updatedAt: now }))
}

/** Tells an edited preset from an unchanged one. */
export function getBuiltinInstructionDefaultPrompt(id: string): string | null {
  return BUILTIN_INSTRUCTIONS.find((preset) => preset.id === id)?.prompt ?? null
}

/** A preset as the user reads it. Stored, sent and matched it keeps its own name and description. */
export function inUserLanguage<Shown extends Pick<CustomInstruction, 'id' | 'name' | 'description' | 'isBuiltin'>>(
  instruction: Shown,
  t: Translate,
): Shown {
  const { id, isBuiltin } = instruction
  if (!isBuiltin || !BUILTIN_INSTRUCTIONS.some((preset) => preset.id === id)) return instruction
  const key = `instructions.${id}` as 'instructions.builtin-translate'
  return { ...instruction, name: t(key), description: t(`${key}.desc`) }
}
