/** A named prompt that the language model applies to a dictation. */
export interface CustomInstruction {
  id: string
  name: string
  description: string
  /** May hold the placeholders of `instruction-template.ts`. */
  prompt: string
  icon: string
  isBuiltin: boolean
  /** Lists show low numbers first. */
  order: number
  createdAt: number
  updatedAt: number
}

export interface InstructionDraft {
  name: string
  description: string
  prompt: string
  icon?: string
}

type InstructionField = 'name' | 'description' | 'prompt'

interface InstructionProblem {
  field: InstructionField
  reason: 'empty' | 'too-long'
  /** The limit, where the text is too long. */
  max?: number
}

/** In characters as the user counts them; the cloud's database checks the same. */
export const INSTRUCTION_LIMITS: Readonly<Record<InstructionField, number>> = {
  name: 80,
  description: 240,
  prompt: 4000,
}

function charLength(text: string): number {
  return Array.from(text).length
}

export function instructionLimitViolation(draft: Partial<InstructionDraft>): InstructionField | null {
  const isTooLong = (field: InstructionField) => charLength(draft[field]?.trim() ?? '') > INSTRUCTION_LIMITS[field]
  return (['name', 'description', 'prompt'] as const).find(isTooLong) ?? null
}

/** Checks only the fields that are there, so that it serves new instructions and changes alike. */
export function validateInstructionDraft(draft: Partial<InstructionDraft>): InstructionProblem | null {
  const empty = (['name', 'prompt'] as const).find((field) => draft[field]?.trim() === '')
  if (empty) return { field: empty, reason: 'empty' }
  const tooLong = instructionLimitViolation(draft)
  return tooLong && { field: tooLong, reason: 'too-long', max: INSTRUCTION_LIMITS[tooLong] }
}
