/*
 * Carries the user's own instructions to the server and back. Whatever is listed or read for
 * sending comes from `ownInstructions`, which leaves out built-in ones and those whose id is no
 * UUID. `push` holds back texts beyond the length limits and sends the rest, while `receive` turns
 * away built-in rows and stores the others through the instruction service.
 */
import { type CustomInstruction, instructionLimitViolation } from '../../../shared/instructions/instruction-policy.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import type { RemoteRow } from '../remote-port.ts'
import { SyncRemoteError } from '../sync-errors.ts'
import type { ApplyAnswer, PushOutcome, TableAdapter } from '../sync-types.ts'
import { beginning, type Column, requiredText, STAYS_HERE, textOr } from './columns.ts'
import { receiveRow } from './receive-row.ts'
import { deleteRemote, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'
import { int, isUuid, str } from './values.ts'

const ICON_LENGTH = 32

/**
 * Replaces only `send`, so " Mail " goes out as "Mail" while the local text keeps its spaces until
 * a row comes back.
 */
const trimmed = (column: Column<string>): Column<string> => ({ ...column, send: (value) => (value ?? '').trim() })

const rows = syncedRows<CustomInstruction>(
  'custom_instructions',
  {
    name: trimmed(requiredText('name')),
    description: trimmed(textOr('description', '')),
    prompt: requiredText('prompt'),
    icon: {
      name: 'icon',
      receive: (value) => str(value) ?? 'Extension',
      // With `||` an empty icon is replaced as well, not only a missing one.
      send: (icon) => (icon || 'sparkles').slice(0, ICON_LENGTH),
    },
    isBuiltin: STAYS_HERE,
    order: {
      name: 'sort_order',
      receive: (value) => int(value) ?? 0,
      // The server gets a whole number from zero up: 2.6 goes out as 3, and -1 as 0.
      send: (order) => Math.max(0, Math.round(order)),
    },
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => ownInstructions().filter(({ id }) => ids.includes(id)),
)

export const customInstructionsAdapter: TableAdapter = {
  entity: 'custom_instructions',
  filters: [{ column: 'builtin_key', op: 'is', value: null }],
  rows,
  listLocalVersions: () => ownInstructions().map(({ id, updatedAt }) => ({ id, updatedAt })),
  hasLocal: (id) => ownInstructions().some((instruction) => instruction.id === id),
  async push(context, ids) {
    // Never cut to size: the short text would come back to every device in place of the full one.
    const tooLong = rows.read(ids).flatMap((instruction): PushOutcome[] => {
      const error = instructionPushError(instruction)
      return error ? [{ id: instruction.id, error }] : []
    })
    // Ids without a local row stay among the others, because only instructions that were found can
    // be too long.
    const others = ids.filter((id) => !tooLong.some((refused) => refused.id === id))
    return [...(await sendRows(context, rows, others)), ...tooLong]
  },
  pushDeletes: (context, ids) => deleteRemote(context, 'custom_instructions', ids),
  applyRemote: receive,
  deleteLocal: (id) => getCustomInstructionService().removeRemote(id),
}

function receive(row: RemoteRow): ApplyAnswer {
  return receiveRow(rows, row, {
    // Only an explicit null passes. A row that has a key, or lacks the field altogether, is
    // refused.
    refuse: () => (row.builtin_key === null ? undefined : false),
    put(values, stored, isNews) {
      if (!isNews) return
      // `isBuiltin` is not part of the exchange, so a row that is new here would have no value for
      // it.
      getCustomInstructionService().applyRemote({ ...stored, ...values, isBuiltin: false } as CustomInstruction)
    },
  })
}

export function ownInstructions(): CustomInstruction[] {
  return getCustomInstructionService()
    .getAll()
    .filter(({ id, isBuiltin }) => !isBuiltin && isUuid(id))
}

function instructionPushError(instruction: CustomInstruction): SyncRemoteError | null {
  const field = instructionLimitViolation(instruction)
  // Shaped like an answer from the server, so the refusal fits into the same outcomes as those of
  // rows that were really sent. Without a violation the result is null.
  return field && new SyncRemoteError(`custom instruction ${field} exceeds the server length limit`, '22001', false)
}
