/**
 * A position in a remote table that is read by time and id. The time stays the server's own text: a date
 * object would lose its microseconds, and rows with them.
 */
export interface SyncCursor {
  ts: string
  id: string
}

/** A row as the server prints it: its column names, its times as text. */
export type RemoteRow = Record<string, unknown>

export type RemoteFilter =
  /** "is" asks for no value at all; "ilike" for the same text in any case. */
  | { column: string; op: 'eq' | 'is' | 'ilike'; value: string | number | boolean | null }
  | { column: string; op: 'in'; value: readonly string[] }

export interface RemotePageRequest {
  table: string
  userId: string
  /** The time that orders the table, before the id. */
  cursorColumn: string
  /** The last row already read. */
  after: SyncCursor | null
  limit: number
  columns?: string
  filters?: readonly RemoteFilter[]
}

/** Everything that syncing asks of the backend. Each operation answers plain data or throws a `SyncRemoteError`. */
export interface SyncRemote {
  fetchPage(request: RemotePageRequest): Promise<RemoteRow[]>
  /** At most 100 rows: for one row, or for those of one natural key. */
  selectWhere(table: string, userId: string, filters: readonly RemoteFilter[], columns?: string): Promise<RemoteRow[]>
  selectChildren(request: ChildrenRequest): Promise<RemoteRow[]>
  upsert(table: string, rows: readonly RemoteRow[], onConflict?: string): Promise<void>
  insert(table: string, rows: readonly RemoteRow[]): Promise<void>
  /** Leaves the rows alone that are there. */
  insertMissing(table: string, rows: readonly RemoteRow[]): Promise<void>
  /** Answers how many rows matched, so that a lost race shows. */
  updateMatching(table: string, userId: string, match: RemoteRow, patch: RemoteRow): Promise<number>
  deleteChildren(table: string, parentColumn: string, parentId: string): Promise<void>
  deleteChildrenFrom(request: { table: string; parentColumn: string; parentId: string } & TailStart): Promise<void>
  deleteByIds(table: string, userId: string, ids: readonly (string | number)[]): Promise<void>
  rpc(name: string, params: Record<string, unknown>): Promise<unknown>
  invokeFunction(name: string, body: Record<string, unknown>): Promise<unknown>
  uploadObject(bucket: string, key: string, bytes: Uint8Array, contentType: string): Promise<void>
  removeObjects(bucket: string, keys: readonly string[]): Promise<void>
}

interface ChildrenRequest {
  table: string
  parentColumn: string
  parentId: string
  columns: string
  orderBy: string
  /** Only rows whose `orderBy` is at least this. */
  from: number
}

interface TailStart {
  indexColumn: string
  fromIndex: number
}
