import type { SupabaseClient } from '@supabase/supabase-js'
import { isRecord } from '../../shared/is-record.ts'
import type { RemoteFilter, RemoteRow, SyncRemote } from './remote-port.ts'
import { SyncRemoteError, toSyncRemoteError } from './sync-errors.ts'

/** The most rows of one look-up. */
export const LOOKUP_LIMIT = 100
/** Ids travel in the address, and servers refuse long ones. */
const DELETE_BATCH = 100

/** The port over the client of the signed-in account. */
export function createSupabaseSyncRemote(client: SupabaseClient): SyncRemote {
  const remote: SyncRemote = {
    async fetchPage({ table, userId, cursorColumn, after, limit, columns = '*', filters = [] }) {
      let query = filtered(client.from(table).select(columns).eq('user_id', userId), filters)
      if (after) {
        const [ts, id] = [quoted(after.ts), quoted(after.id)]
        query = query.or(`${cursorColumn}.gt.${ts},and(${cursorColumn}.eq.${ts},id.gt.${id})`)
      }
      return rowsOf(await answerOf(query.order(cursorColumn).order('id').limit(limit)))
    },
    async selectWhere(table, userId, filters, columns = '*') {
      const query = client.from(table).select(columns).eq('user_id', userId)
      return rowsOf(await answerOf(filtered(query, filters).limit(LOOKUP_LIMIT)))
    },
    async selectChildren({ table, parentColumn, parentId, columns, orderBy, from }) {
      const query = client.from(table).select(columns).eq(parentColumn, parentId).gte(orderBy, from).order(orderBy)
      return rowsOf(await answerOf(query))
    },
    async upsert(table, rows, onConflict = 'id') {
      if (rows.length > 0) await answerOf(client.from(table).upsert([...rows], { onConflict }))
    },
    async insert(table, rows) {
      if (rows.length > 0) await answerOf(client.from(table).insert([...rows]))
    },
    async insertMissing(table, rows) {
      const options = { onConflict: 'id', ignoreDuplicates: true }
      await answerOf(client.from(table).upsert([...rows], options))
    },
    async updateMatching(table, userId, match, patch) {
      let query = client.from(table).update(patch).eq('user_id', userId)
      for (const [column, value] of Object.entries(match)) query = query.eq(column, value)
      return rowsOf(await answerOf(query.select('user_id'))).length
    },
    async deleteChildren(table, parentColumn, parentId) {
      await answerOf(client.from(table).delete().eq(parentColumn, parentId))
    },
    async deleteChildrenFrom({ table, parentColumn, parentId, indexColumn, fromIndex }) {
      await answerOf(client.from(table).delete().eq(parentColumn, parentId).gte(indexColumn, fromIndex))
    },
    async deleteByIds(table, userId, ids) {
      for (let start = 0; start < ids.length; start += DELETE_BATCH) {
        const batch = ids.slice(start, start + DELETE_BATCH)
        await answerOf(client.from(table).delete().eq('user_id', userId).in('id', batch))
      }
    },
    rpc: (name, params) => answerOf(client.rpc(name, params)),
    invokeFunction: (name, body) => answerOf(client.functions.invoke(name, { body })),
    async uploadObject(bucket, key, bytes, contentType) {
      await answerOf(client.storage.from(bucket).upload(key, bytes, { contentType, upsert: true }))
    },
    async removeObjects(bucket, keys) {
      if (keys.length > 0) await answerOf(client.storage.from(bucket).remove([...keys]))
    },
  }
  return remote
}

interface Answer {
  data: unknown
  error: unknown
  status?: number
}

async function answerOf(request: PromiseLike<Answer>): Promise<unknown> {
  const { data, error, status } = await request
  if (!error) return data
  // A table's error doesn't know the status that it came with.
  const known = isRecord(error) || error instanceof Error ? (error as { status?: unknown }).status : undefined
  const message = error instanceof Error ? { message: error.message, name: error.name } : {}
  throw toSyncRemoteError({ ...(error as object), ...message, status: known ?? status })
}

interface Filterable<Query> {
  eq(column: string, value: unknown): Query
  is(column: string, value: null): Query
  ilike(column: string, pattern: string): Query
  in(column: string, values: readonly unknown[]): Query
}

function filtered<Query extends Filterable<Query>>(query: Query, filters: readonly RemoteFilter[]): Query {
  return filters.reduce((narrowed, { column, op, value }) => {
    if (op === 'is') return narrowed.is(column, null)
    if (op === 'in') return narrowed.in(column, value)
    return op === 'eq' ? narrowed.eq(column, value) : narrowed.ilike(column, exactIlikePattern(String(value)))
  }, query)
}

/** Leaves no wildcard of the database in the text. */
function exactIlikePattern(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&')
}

/** One literal of the filter syntax, whatever it holds. */
function quoted(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}

/** Whoever says nothing, and not that there are none, isn't the server. */
export function rowsOf(answer: unknown): RemoteRow[] {
  if (!Array.isArray(answer)) throw new SyncRemoteError('The answer holds no rows', 'network', true)
  return answer.filter(isRecord)
}
