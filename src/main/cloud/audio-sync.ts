import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { isNotNull } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { audioMimeType } from '../../shared/records/audio-mime-type.ts'
import { getDatabase } from '../data/database.ts'
import { history, meetingSessions } from '../data/tables.ts'
import { meetingAudioFilePathSync } from '../meetings/meeting-audio.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { readRows } from './adapters/local-rows.ts'
import { MISSING_PARENT, outcomeOf } from './adapters/send-rows.ts'
import { isUuid } from './adapters/values.ts'
import { readPages } from './cursor.ts'
import type { RemoteFilter, SyncRemote } from './remote-port.ts'
import { assertCurrent, passAbort, type SyncRemoteError, toSyncRemoteError } from './sync-errors.ts'
import { LOOKUP_LIMIT } from './sync-remote.ts'
import type { SyncContext } from './sync-types.ts'

const log = getLogger('AudioSync')

export type AudioOwner = 'history' | 'meeting'
const OWNER_COLUMN = { history: 'history_id', meeting: 'meeting_id' } as const satisfies Record<AudioOwner, string>
type OwnerColumn = (typeof OWNER_COLUMN)[AudioOwner]

interface LocalRecording {
  path: string
  durationMs: number | null
}

export const AUDIO_BUCKET = 'audio'
/** What the bucket takes. */
const MAX_BYTES = 52_428_800
const PAGE_SIZE = 1000
const FILES_AT_ONCE = 100
/** Their ids travel in the address. */
const PURGED_AT_ONCE = 50

export function isAudioSyncEnabled(): boolean {
  return configGet('cloudSyncAudio')
}

/** Answers what the server refused. A recording that is gone or may not be sent has nothing to wait for. */
export async function pushAudio(context: SyncContext, owner: AudioOwner, id: string): Promise<SyncRemoteError | null> {
  const [recording] = isAudioSyncEnabled() && isUuid(id) ? findRecordings(owner, [id]) : []
  return recording ? outcomeOf(() => upload(context, owner, id, recording)) : null
}

/** The file comes before its row: what is cut off in between is sent again under the same name. */
async function upload({ remote, userId }: SyncContext, owner: AudioOwner, id: string, recording: LocalRecording) {
  const { path, durationMs } = recording
  const mimeType = audioMimeType(path)
  if (!mimeType || !(await exists(path))) return
  const { size } = await stat(path)
  if (size > MAX_BYTES) {
    log.info(`Audio ${owner}/${id} is ${size} bytes — over the storage limit, kept local only`)
    return
  }
  const { bytes, sha256 } = await readHashed(path)
  const column = OWNER_COLUMN[owner]
  const uploaded = await remote.selectWhere(
    'audio_files',
    userId,
    [
      { column, op: 'eq', value: id },
      { column: 'sha256', op: 'eq', value: sha256 },
      { column: 'upload_status', op: 'eq', value: 'uploaded' },
    ],
    'id',
  )
  if (uploaded.length > 0) return
  const key = audioStorageKey(userId, owner, id, path)
  await remote.uploadObject(AUDIO_BUCKET, key, bytes, mimeType)
  const row = {
    user_id: userId,
    [column]: id,
    source: 'recording',
    original_name: basename(path),
    storage_key: key,
    mime_type: mimeType,
    size_bytes: bytes.byteLength,
    duration_ms: durationMs,
    sha256,
    upload_status: 'uploaded',
  }
  try {
    await remote.upsert('audio_files', [row], 'user_id,sha256,storage_key')
  } catch (thrown) {
    // Another device deleted the entry meanwhile, and nobody would ever look for its recording.
    if (toSyncRemoteError(thrown).code === MISSING_PARENT) await remote.removeObjects(AUDIO_BUCKET, [key])
    throw thrown
  }
}

function audioStorageKey(userId: string, owner: AudioOwner, id: string, path: string): string {
  return `${userId}/desktop/${owner}/${id}${extname(path).toLowerCase() || '.wav'}`
}

/** In pieces: a dictation that runs meanwhile must not wait for a long file. */
async function readHashed(path: string): Promise<{ bytes: Buffer; sha256: string }> {
  const hash = createHash('sha256')
  const pieces: Buffer[] = []
  for await (const piece of createReadStream(path) as AsyncIterable<Buffer>) {
    hash.update(piece)
    pieces.push(piece)
  }
  return { bytes: Buffer.concat(pieces), sha256: hash.digest('hex') }
}

/** Of those entries or meetings, or of all. The file may be gone. */
function findRecordings(owner: AudioOwner, ids?: readonly string[]): (LocalRecording & { id: string })[] {
  if (owner === 'meeting') {
    const meetings = ids ? readRows(meetingSessions, ids) : getDatabase().select().from(meetingSessions).all()
    return meetings.map(({ id, durationMs }) => ({ id, path: meetingAudioFilePathSync(id), durationMs }))
  }
  const entries = ids
    ? readRows(history, ids)
    : getDatabase().select().from(history).where(isNotNull(history.audioLocalPath)).all()
  // The path of a transcribed file is the user's own media.
  return entries.flatMap(({ id, mode, audioLocalPath: path, duration }) =>
    path && mode !== 'file-transcription' ? [{ id, path, durationMs: Math.round(duration * 1000) }] : [],
  )
}

export async function listLocalAudioOwners(owner: AudioOwner): Promise<string[]> {
  const recordings = findRecordings(owner).filter(({ id }) => isUuid(id))
  const owners: string[] = []
  for (let start = 0; start < recordings.length; start += FILES_AT_ONCE) {
    const batch = recordings.slice(start, start + FILES_AT_ONCE)
    const present = await Promise.all(batch.map(({ path }) => exists(path)))
    owners.push(...batch.filter((_, index) => present[index]).map(({ id }) => id))
  }
  return owners
}

export async function fetchRemoteAudioOwners(
  remote: SyncRemote,
  userId: string,
  owner: AudioOwner,
): Promise<Set<string>> {
  const column = OWNER_COLUMN[owner]
  const owners = new Set<string>()
  const pages = readPages(remote, {
    table: 'audio_files',
    userId,
    cursorColumn: 'updated_at',
    limit: PAGE_SIZE,
    columns: `id,${column},updated_at`,
    filters: [{ column: 'upload_status', op: 'eq', value: 'uploaded' }],
  })
  for await (const page of pages) for (const row of page) if (isUuid(row[column])) owners.add(row[column])
  return owners
}

/**
 * Comes before the deletion of the owner, with which the server forgets whose recordings they were. A failure
 * never stops that deletion.
 */
export async function purgeRemoteAudio(
  context: SyncContext,
  column: OwnerColumn,
  ownerIds: readonly string[],
): Promise<void> {
  const ids = ownerIds.filter(isUuid)
  for (let start = 0; start < ids.length; start += PURGED_AT_ONCE) {
    const value = ids.slice(start, start + PURGED_AT_ONCE)
    try {
      while (await purgeSome(context, { column, op: 'in', value })) assertCurrent(context)
    } catch (thrown) {
      passAbort(thrown)
      log.warn(`Audio cleanup for ${column}=${value.join()} failed: ${causeOf(thrown)}`)
    }
  }
}

/** Answers whether there may be more. */
async function purgeSome({ remote, userId }: SyncContext, owners: RemoteFilter): Promise<boolean> {
  const rows = await remote.selectWhere('audio_files', userId, [owners], 'id,storage_key')
  const keys = rows.map((row) => row.storage_key).filter((key) => typeof key === 'string')
  await remote.removeObjects(AUDIO_BUCKET, keys)
  await remote.deleteByIds('audio_files', userId, rows.map((row) => row.id).filter(isUuid))
  return rows.length === LOOKUP_LIMIT
}

async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}
