import type { SyncEntity } from '../cloud/cloud-account.ts'

/** Tells pages that what they show was changed behind their back. */
export type DataChangedEvent =
  | { type: 'session-completed' }
  /** What was today is yesterday. */
  | { type: 'new-day' }
  /** By the program itself, long after its recording. */
  | { type: 'meeting-changed'; sessionId: string }
  /** The empty text when no command is active any more. */
  | { type: 'command-changed'; activeId: string }
  | { type: 'cloud-sync'; entities: SyncEntity[] }
