import { SYNC_ENTITIES, type SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { pushAudio } from './audio-sync.ts'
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

const OTHER_HANDLERS: Partial<Record<SyncEntity, PushHandler>> = {
  builtin_instructions: { push: pushBuiltinPrompts },
  user_settings: { push: async (context) => [{ id: SETTINGS_ROW_ID, error: await pushSettings(context) }] },
  memo_tags: { push: pushMemoTagAdds, pushDeletes: pushMemoTagRemovals },
  history_audio: { push: (context, ids) => pushAudio(context, 'history', ids) },
  meeting_audio: { push: (context, ids) => pushAudio(context, 'meeting', ids) },
}

export function handlerOf(entity: SyncEntity): PushHandler {
  const handler = OTHER_HANDLERS[entity] ?? TABLE_ADAPTERS.find((adapter) => adapter.entity === entity)
  if (!handler) throw new Error(`No sync adapter for ${entity}`)
  return handler
}

/** Parents are written before their children, and deleted after them. */
export const UPSERT_ORDER: readonly SyncEntity[] = SYNC_ENTITIES
export const DELETE_ORDER: readonly SyncEntity[] = SYNC_ENTITIES.toReversed()
