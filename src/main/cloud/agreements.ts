import { hash } from 'node:crypto'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { getDatabase } from '../data/database.ts'
import { prepared } from '../data/prepared.ts'
import { deleteSyncState, getSyncState, setSyncState } from '../data/sync-state.ts'

/** What this device and the server last agreed on for one row. Only what differs from it was changed here. */
export interface Agreement {
  /** Whether the server has the row for certain; it may have been sent over a line that broke. */
  isThere: boolean
  /** A mark of each column's value. Without one, this device has never read the column. */
  marks: ReadonlyMap<string, string>
}

const MARK_LENGTH = 6
const NONE = '-'.repeat(MARK_LENGTH)
/** Of a value that was sent without an answer: whatever the column holds here differs from it. */
const IN_DOUBT = '?'.repeat(MARK_LENGTH)

/** Of most columns in most rows. */
const MARK_OF_NULL = hashOf('\0null')

export function markOf(value: unknown): string {
  if (value === null) return MARK_OF_NULL
  return hashOf(typeof value === 'string' ? value : `\0${JSON.stringify(value)}`)
}

function hashOf(text: string): string {
  return hash('sha1', text, 'base64url').slice(0, MARK_LENGTH)
}

/** The name under which this database remembers how far it has read the table. */
export function readingName(entity: SyncEntity): string {
  return `rows:${entity}`
}

function forgetReading(entity: SyncEntity): void {
  deleteSyncState(`cursor:${readingName(entity)}`)
  deleteSyncState(`place:${readingName(entity)}`)
}

/** The columns of each table in the order in which they came to it, which is that of the marks. */
const columns = prepared(() => new Map<SyncEntity, readonly string[]>())

const selecting = prepared(({ $client }) =>
  $client.prepare<[string, string], { id: string; marks: string; isThere: number }>(
    `SELECT row_id AS id, marks, is_there AS isThere FROM sync_agreements
      WHERE entity = ? AND row_id IN (SELECT value FROM json_each(?))`,
  ),
)

const putting = prepared(({ $client }) =>
  $client.prepare(`INSERT INTO sync_agreements (entity, row_id, marks, is_there) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET marks = excluded.marks, is_there = excluded.is_there`),
)

const removing = prepared(({ $client }) =>
  $client.prepare('DELETE FROM sync_agreements WHERE entity = ? AND row_id = ?'),
)

/**
 * To be told of a table's columns before any agreement about its rows is noted. With a column that is new to this
 * database the table is read from its first row on again.
 */
export function meetColumns(entity: SyncEntity, names: readonly string[]): void {
  const known = columnsOf(entity)
  const added = names.filter((name) => !known.includes(name))
  if (added.length === 0) return
  getDatabase().transaction(() => {
    forgetReading(entity)
    setSyncState(columnsKey(entity), JSON.stringify([...known, ...added]))
  })
  columns().set(entity, [...known, ...added])
}

const columnsKey = (entity: SyncEntity) => `columns:${entity}`

function columnsOf(entity: SyncEntity): readonly string[] {
  const known = columns().get(entity)
  if (known) return known
  const stored = parseJsonOrNull(getSyncState(columnsKey(entity)))
  const names = Array.isArray(stored) ? stored.map(String) : []
  columns().set(entity, names)
  return names
}

export function readAgreements(entity: SyncEntity, ids: readonly string[]): Map<string, Agreement> {
  const names = columnsOf(entity)
  const found = selecting()
    .all(entity, JSON.stringify(ids))
    .map(({ id, marks, isThere }) => {
      const known = names
        .map((name, index) => [name, marks.slice(index * MARK_LENGTH, (index + 1) * MARK_LENGTH)] as const)
        .filter(([, mark]) => mark !== '' && mark !== NONE)
      return [id, { isThere: isThere === 1, marks: new Map(known) }] as const
    })
  return new Map(found)
}

export function agree(entity: SyncEntity, id: string, { isThere, marks }: Agreement): void {
  const all = columnsOf(entity).map((name) => marks.get(name) ?? NONE)
  putting().run(entity, id, all.join(''), Number(isThere))
}

/** The server may have other values in these columns than was agreed on. */
export function putInDoubt(entity: SyncEntity, id: string, names: readonly string[]): void {
  const agreement = readAgreements(entity, [id]).get(id)
  if (!agreement) return
  agree(entity, id, { ...agreement, marks: marksInDoubt(agreement.marks, names) })
}

export function marksInDoubt(marks: Agreement['marks'], names: readonly string[]): Map<string, string> {
  return new Map([...marks, ...names.map((name) => [name, IN_DOUBT] as const)])
}

export function isInDoubt({ marks }: Agreement, name: string): boolean {
  return marks.get(name) === IN_DOUBT
}

/** What was there may be gone; what was changed here stays known. */
export function doubtExistence(entity: SyncEntity, id: string): void {
  const agreement = readAgreements(entity, [id]).get(id)
  if (agreement) agree(entity, id, { ...agreement, isThere: false })
}

export function forgetAgreement(entity: SyncEntity, id: string): void {
  removing().run(entity, id)
}
