import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import type { TableAdapter } from '../sync-types.ts'
import { customInstructionsAdapter } from './custom-instructions-adapter.ts'
import { dictionaryAdapter } from './dictionary-adapter.ts'
import { historyAdapter } from './history-adapter.ts'
import { knowledgeDocumentsAdapter } from './knowledge-documents-adapter.ts'
import { meetingDocumentsAdapter, meetingMemosAdapter } from './meeting-parts-adapters.ts'
import { meetingsAdapter } from './meetings-adapter.ts'
import { userTemplatesAdapter } from './user-templates-adapter.ts'

/** Parents before their children. */
export const TABLE_ADAPTERS: readonly TableAdapter[] = [
  historyAdapter,
  dictionaryAdapter,
  meetingsAdapter,
  meetingMemosAdapter,
  meetingDocumentsAdapter,
  customInstructionsAdapter,
  userTemplatesAdapter,
  knowledgeDocumentsAdapter,
]

export function adapterFor(entity: SyncEntity): TableAdapter | null {
  return TABLE_ADAPTERS.find((adapter) => adapter.entity === entity) ?? null
}
