import { isPolishing, promptForText } from '../../shared/instructions/builtin-instructions.ts'
import {
  type CustomInstruction,
  type InstructionDraft,
  validateInstructionDraft,
} from '../../shared/instructions/instruction-policy.ts'
import { parseActiveInstructionIds } from '../../shared/instructions/instruction-template.ts'
import type { LlmAction, LlmProcessRequest } from '../../shared/language/types.ts'
import type { ConfigValues } from '../../shared/settings/config.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

export type PipelineSettings = Pick<ConfigValues, 'activeInstructionId'> & {
  /** Older settings may name an action that is no longer offered, such as "expand" or "chain". */
  defaultLLMAction: string
}

/** What happens to a dictation between its recognition and its insertion. */
export type CommandPipeline =
  | { kind: 'raw' | 'instruction-missing' }
  | { kind: 'instruction'; instruction: CustomInstruction }
  | { kind: 'instructions'; instructions: readonly CustomInstruction[] }
  | { kind: 'action'; action: string }

/** Stands for "no command" where an instruction's id is expected. */
export const COMMAND_NONE = '__none__'

export function resolveCommandPipeline(
  { defaultLLMAction, activeInstructionId }: PipelineSettings,
  listed: readonly CustomInstruction[],
): CommandPipeline {
  if (defaultLLMAction === 'none') return { kind: 'raw' }
  if (defaultLLMAction !== 'custom') return { kind: 'action', action: defaultLLMAction }
  const instructions = parseActiveInstructionIds(activeInstructionId).flatMap(
    (id) => listed.find((instruction) => instruction.id === id) ?? [],
  )
  const [instruction] = instructions
  if (!instruction) return { kind: 'instruction-missing' }
  return instructions.length === 1 ? { kind: 'instruction', instruction } : { kind: 'instructions', instructions }
}

/** The chosen instructions' ids, in their order. */
export function commandSelections(pipeline: CommandPipeline): string[] {
  if (pipeline.kind === 'instruction') return [pipeline.instruction.id]
  return pipeline.kind === 'instructions' ? pipeline.instructions.map(({ id }) => id) : []
}

export function commandSelection(pipeline: CommandPipeline): string {
  return pipeline.kind === 'raw' ? COMMAND_NONE : serializeActiveInstructionIds(commandSelections(pipeline))
}

export function isInstructionInUse(settings: PipelineSettings | null, id: string): boolean {
  return settings?.defaultLLMAction === 'custom' && parseActiveInstructionIds(settings.activeInstructionId).includes(id)
}

export function llmActionLabelKey(action: string): TextKey {
  return action === 'expand' || action === 'chain'
    ? `tools.commands.action.${action}`
    : `settings.action.${action as 'none' | 'refine'}`
}

export function serializeActiveInstructionIds(ids: readonly string[]): string {
  return parseActiveInstructionIds(ids).join(',')
}

/** A newly chosen instruction becomes the last step. */
export function toggleInstructionInPipeline(currentIds: string | readonly string[], targetId: string): string[] {
  const ids = parseActiveInstructionIds(currentIds)
  const target = targetId.trim()
  if (!target) return ids
  return ids.includes(target) ? ids.filter((id) => id !== target) : [...ids, target]
}

export function moveInstructionInPipeline(
  currentIds: string | readonly string[],
  targetId: string,
  direction: 'up' | 'down',
): string[] {
  const ids = parseActiveInstructionIds(currentIds)
  const from = ids.indexOf(targetId.trim())
  const to = from + (direction === 'up' ? -1 : 1)
  const [moved, neighbour] = [ids[from], ids[to]]
  if (moved === undefined || neighbour === undefined) return ids
  return ids.with(to, moved).with(from, neighbour)
}

export function removeInstructionFromActiveIds(activeInstructionId: string, removedId: string): string[] {
  return parseActiveInstructionIds(activeInstructionId).filter((id) => id !== removedId)
}

type CommandTestRequest =
  { ok: true; params: LlmProcessRequest } | { ok: false; reason: 'empty' | 'raw' | 'missing' | 'chain' }

/** What to ask the language model for, so that a typed sentence fares like a dictated one. */
export function commandTestRequest(pipeline: CommandPipeline, input: string, locale: string): CommandTestRequest {
  const text = input.trim()
  if (!text) return { ok: false, reason: 'empty' }
  const perform = (instructions: readonly CustomInstruction[]): CommandTestRequest => {
    if (isPolishing(instructions)) return { ok: true, params: { text, action: 'refine' } }
    return { ok: true, params: { text, action: 'custom', customPrompt: promptForText(instructions, text, locale) } }
  }
  switch (pipeline.kind) {
    case 'raw':
      return { ok: false, reason: 'raw' }
    case 'instruction-missing':
      return { ok: false, reason: 'missing' }
    case 'instruction':
      return perform([pipeline.instruction])
    case 'instructions':
      return perform(pipeline.instructions)
    case 'action':
      return pipeline.action === 'chain'
        ? { ok: false, reason: 'chain' }
        : { ok: true, params: { text, action: pipeline.action as LlmAction } }
  }
}

/** The message for a draft that breaks the limits. */
export function commandSaveError(draft: InstructionDraft): TextKey | null {
  return validateInstructionDraft(draft) && 'mobile.commands.syncError.validation'
}
