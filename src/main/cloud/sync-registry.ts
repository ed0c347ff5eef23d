import { SYNC_ENTITIES, type SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { adapterFor } from './adapters/table-adapters.ts'
import { pushBuiltinPrompts } from './builtin-prompt-sync.ts'
import { pushMemoTagAdds, pushMemoTagRemovals } from './memo-tag-sync.ts'
import { pushSettings, SETTINGS_ROW_ID } from './settings-sync.ts'
import type { PushOutcome, SyncContext } from './sync-types.ts'

export type Push = (context: SyncContext, ids: readonly string[]) => Promise<PushOutcome[]>

interface PushHandler {
  push: Push
  /** Absent where the server never hears of deletions. */
  pushDeletes?: Push
}

interface RegisteredEntity extends PushHandler {
  entity: SyncEntity
}

const OTHER_HANDLERS: Partial<Record<SyncEntity, PushHandler>> = {
  builtin_instructions: { push: pushBuiltinPrompts },
  user_settings: { push: async (context) => [{ id: SETTINGS_ROW_ID, error: await pushSettings(context) }] },
  memo_tags: { push: pushMemoTagAdds, pushDeletes: pushMemoTagRemovals },
}

/** All but recordings, which go by themselves after these. */
const SYNC_REGISTRY: readonly RegisteredEntity[] = SYNC_ENTITIES.flatMap((entity) => {
  const handler = OTHER_HANDLERS[entity] ?? adapterFor(entity)
  return handler ? [{ entity, push: handler.push, pushDeletes: handler.pushDeletes }] : []
})

/** Parents are written before their children, and deleted after them. */
export function upsertOrder(): readonly RegisteredEntity[] {
  return SYNC_REGISTRY
}

export function deleteOrder(): Required<RegisteredEntity>[] {
  return SYNC_REGISTRY.toReversed().filter((registered): registered is Required<RegisteredEntity> =>
    Boolean(registered.pushDeletes),
  )
}
