import { parentOf } from '../../shared/cloud/cloud-account.ts'
import { type AudioOwner, pushAudio } from './audio-sync.ts'
import { completeEntry, failEntry, listDueEntries, type OutboxEntry, pendingOp } from './outbox.ts'
import type { SyncRun } from './sync-run.ts'

const OWNERS = { history_audio: 'history', meeting_audio: 'meeting' } as const satisfies Record<string, AudioOwner>
type RecordingEntity = keyof typeof OWNERS

/** Sends the next recording that is due. Answers false when there is none, or no way to the server. */
export async function sendNextRecording(run: SyncRun): Promise<boolean> {
  const entry = nextEntry(run.now())
  if (!entry) return false
  const { entity, rowId } = entry
  const error = await pushAudio(run.context, OWNERS[entity], rowId)
  run.checkpoint()
  if (error) {
    failEntry(entry, error, run.now())
    run.result.errors.push(`${entity}/${rowId}: ${error.message}`)
  } else {
    completeEntry(entry)
    run.result.pushed++
  }
  return error?.code !== 'network'
}

/** The server takes a recording only once it has what was recorded. */
function nextEntry(now: number): (OutboxEntry & { entity: RecordingEntity }) | undefined {
  for (const entity of Object.keys(OWNERS) as RecordingEntity[]) {
    const parent = parentOf(entity)
    const entry = listDueEntries(now, entity).find(({ rowId }) => !parent || pendingOp(parent, rowId) !== 'upsert')
    if (entry) return { ...entry, entity }
  }
  return undefined
}
