import { type Instruction, instructionFor } from '../language/answer-language.ts'

/** A name in double braces, taken exactly as written, blanks included. */
const PLACEHOLDER_PATTERN = /\{\{([^{}]+)\}\}/g
const INSTRUCTION_TEXT_PLACEHOLDER = '{{text}}'
const INSTRUCTION_USER_PROMPT_PLACEHOLDER = '{{userPrompt}}'
const KNOWN_PLACEHOLDERS: readonly string[] = ['text', 'userPrompt', 'targetLanguage']

interface InstructionVariables {
  text: string
  /** "English" when missing. */
  targetLanguage?: string
}

type InstructionUserSlot = 'text' | 'userPrompt' | null

interface RenderedInstruction {
  /** Absent when the template itself says where the user's text goes. */
  system?: string
  user: string
  userSlot: InstructionUserSlot
  /** Names in braces that mean nothing to us; they stay in the texts. */
  unresolved: string[]
}

export function renderInstruction(prompt: string, variables: InstructionVariables): RenderedInstruction {
  const userSlot = detectUserSlot(prompt)
  const filled = fillInstructionPlaceholders(prompt, variables)
  const unresolved = findUnresolvedPlaceholders(prompt)
  return userSlot
    ? { user: filled, userSlot, unresolved }
    : { system: filled, user: variables.text, userSlot, unresolved }
}

function detectUserSlot(prompt: string): InstructionUserSlot {
  if (prompt.includes(INSTRUCTION_TEXT_PLACEHOLDER)) return 'text'
  return prompt.includes(INSTRUCTION_USER_PROMPT_PLACEHOLDER) ? 'userPrompt' : null
}

/** One pass: what a value contains is never interpreted. */
function fillInstructionPlaceholders(prompt: string, variables: InstructionVariables): string {
  return prompt.replace(PLACEHOLDER_PATTERN, (placeholder, name: string) => {
    if (name === 'text' || name === 'userPrompt') return variables.text
    return name === 'targetLanguage' ? (variables.targetLanguage ?? 'English') : placeholder
  })
}

function findUnresolvedPlaceholders(prompt: string): string[] {
  const names = Array.from(prompt.matchAll(PLACEHOLDER_PATTERN), (match) => match[1] ?? '')
  return [...new Set(names)].filter((name) => !KNOWN_PLACEHOLDERS.includes(name))
}

/** The stored selection: instruction ids in execution order, separated by commas. */
export function parseActiveInstructionIds(raw: unknown): string[] {
  const pieces = typeof raw === 'string' ? raw.split(',') : Array.isArray(raw) ? raw : []
  const ids = pieces.filter((piece) => typeof piece === 'string').map((piece) => piece.trim())
  return [...new Set(ids)].filter((id) => id !== '')
}

/** Joins several instructions into one, so that a pipeline costs a single model call. */
export function composeInstructionPipelinePrompt(prompts: readonly string[], text: string): string {
  const [first = ''] = prompts
  if (prompts.length < 2) return first
  const { rules, theText } = instructionFor(text, PIPELINE)
  const steps = prompts.map((prompt, index) => {
    const told = prompt
      .replaceAll(INSTRUCTION_TEXT_PLACEHOLDER, theText)
      .replaceAll(INSTRUCTION_USER_PROMPT_PLACEHOLDER, theText)
    return `${index + 1}. ${told.trim()}`
  })
  return [rules, ...steps].join('\n\n')
}

const PIPELINE: Instruction<{ rules: string; theText: string }> = {
  ko: {
    rules:
      '다음 단계들을 순서대로 모두 적용하여 입력된 텍스트를 처리하세요. 앞 단계의 결과에 다음 단계를 적용하고, 말투나 언어, 형식이 서로 다르면 마지막 단계를 따르세요. 중간 결과나 설명 없이 최종 결과만 쓰세요.',
    theText: '입력된 텍스트',
  },
  en: {
    rules:
      'Do all of these steps with the text that the user sends, each with the result of the one before. Where tone, language or form differ, the last step counts. Write only the final result, without the steps in between.',
    theText: 'the text',
  },
}
