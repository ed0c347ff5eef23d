/** A name in double braces, taken exactly as written, blanks included. */
const PLACEHOLDER_PATTERN = /\{\{([^{}]+)\}\}/g
const INSTRUCTION_TEXT_PLACEHOLDER = '{{text}}'
const INSTRUCTION_USER_PROMPT_PLACEHOLDER = '{{userPrompt}}'
const KNOWN_PLACEHOLDERS: readonly string[] = ['text', 'userPrompt', 'targetLanguage']

export interface InstructionVariables {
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

interface InstructionPipelineStep {
  name: string
  prompt: string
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
export function composeInstructionPipelinePrompt(steps: readonly InstructionPipelineStep[]): string {
  const [first] = steps
  if (!first) return ''
  if (steps.length === 1) return first.prompt
  return [...PIPELINE_RULES, '', ...steps.map(pipelineBlock)].join('\n\n')
}

function pipelineBlock({ name, prompt }: InstructionPipelineStep, index: number): string {
  const text = prompt
    .replaceAll(INSTRUCTION_TEXT_PLACEHOLDER, '입력된 텍스트')
    .replaceAll(INSTRUCTION_USER_PROMPT_PLACEHOLDER, '입력된 텍스트')
    .trim()
  return `[${index + 1}단계: ${name}]\n${text}`
}

const PIPELINE_RULES = [
  '다음 파이프라인 단계들을 1단계부터 순서대로 모두 적용하여 입력된 텍스트를 처리하세요.',
  '앞 단계의 처리 결과를 바탕으로 다음 단계를 이어서 적용하되, 어투(존댓말/반말/격식체)·출력 형식·번역 언어 등 최종 표현 방식이 단계 간에 충돌할 경우 반드시 **뒤쪽(마지막) 단계**의 지시를 최종 기준으로 우선 적용하세요.',
  '각 단계의 중간 과정이나 단계 번호, 부연 설명은 절대 출력하지 말고 **최종 완료된 결과 텍스트만** 출력하세요.',
]
