import { type CustomInstruction, instructionLimitViolation } from '../../../shared/instructions/instruction-policy.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import type { RemoteRow } from '../remote-port.ts'
import { SyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, TableAdapter } from '../sync-types.ts'
import { deleteRemote, missingAsDone, upsertIsolated } from './upload.ts'
import { int, iso, isSameItem, isUuid, ms, str } from './values.ts'

const ICON_LENGTH = 32

export const customInstructionsAdapter: TableAdapter = {
  entity: 'custom_instructions',
  pull: { filters: [{ column: 'builtin_key', op: 'is', value: null }] },
  listLocalVersions: () => ownInstructions().map(({ id, updatedAt }) => ({ id, updatedAt })),
  hasLocal: (id) => ownInstructions().some((instruction) => instruction.id === id),
  async push(context, ids) {
    const found = ownInstructions().filter(({ id }) => ids.includes(id))
    // Never cut to size: the short text would come back to every device in place of the full one.
    const tooLong = found.flatMap((instruction): PushOutcome[] => {
      const error = instructionPushError(instruction)
      return error ? [{ id: instruction.id, error }] : []
    })
    const payloads = found
      .filter((instruction) => !instructionPushError(instruction))
      .map((instruction) => ({ id: instruction.id, row: instructionToRemote(instruction, context.userId) }))
    const outcomes = await upsertIsolated(context, 'custom_instructions', payloads)
    return [...outcomes, ...tooLong, ...missingAsDone(ids, found)]
  },
  pushDeletes: (context, ids) => deleteRemote(context, 'custom_instructions', ids),
  applyRemote(row) {
    const { id } = row
    const name = str(row.name)
    const prompt = str(row.prompt)
    if (!isUuid(id) || name === null || prompt === null || row.builtin_key !== null) return false
    const updatedAt = ms(row.updated_at, Date.now())
    const instruction: CustomInstruction = {
      id,
      name,
      description: str(row.description) ?? '',
      prompt,
      icon: str(row.icon) ?? 'Extension',
      isBuiltin: false,
      order: int(row.sort_order) ?? 0,
      createdAt: ms(row.created_at, updatedAt),
      updatedAt,
    }
    const service = getCustomInstructionService()
    if (isSameItem(service.getById(id), instruction)) return false
    service.applyRemote(instruction)
    return true
  },
  deleteLocal: (id) => getCustomInstructionService().removeRemote(id),
}

export function ownInstructions(): CustomInstruction[] {
  return getCustomInstructionService()
    .getAll()
    .filter(({ id, isBuiltin }) => !isBuiltin && isUuid(id))
}

function instructionPushError(instruction: CustomInstruction): SyncRemoteError | null {
  const field = instructionLimitViolation(instruction)
  return field && new SyncRemoteError(`custom instruction ${field} exceeds the server length limit`, '22001', false)
}

function instructionToRemote(instruction: CustomInstruction, userId: string): RemoteRow {
  return {
    id: instruction.id,
    user_id: userId,
    name: instruction.name.trim(),
    description: (instruction.description ?? '').trim(),
    prompt: instruction.prompt,
    icon: (instruction.icon || 'sparkles').slice(0, ICON_LENGTH),
    sort_order: Math.max(0, Math.round(instruction.order)),
    created_at: iso(instruction.createdAt),
  }
}
