import { globSync, readFileSync } from 'node:fs'
import { PGlite, type Transaction } from '@electric-sql/pglite'

interface TableChange {
  table: string
  type: 'INSERT' | 'UPDATE' | 'DELETE'
  user_id: string
}

export type Row = Record<string, unknown>

export interface Database {
  /** Whether a person may see or change a row is the database's decision, as with the real service. */
  as<Answer>(userId: string | null, work: (transaction: Transaction) => Promise<Answer>): Promise<Answer>
  /** With all rights. */
  query<Found = Row>(sql: string): Promise<Found[]>
  onChange(listener: (change: TableChange) => void): void
  close(): Promise<void>
}

/** In place of a person: the operator's own programs, for whom no rule of the tables holds. */
export const SERVICE = 'service'

const script = (name: string) => readFileSync(new URL(name, import.meta.url), 'utf8')

/** A real PostgreSQL in memory: what it refuses, orders and stamps needs no imitation. */
export async function openDatabase(clockSpeed: number): Promise<Database> {
  const postgres = await PGlite.create()
  await postgres.exec(script('platform.sql'))
  for (const change of globSync('changes/*.sql', { cwd: import.meta.dirname }).sort()) {
    await postgres.exec(script(change).replaceAll(/\bnow\(\)/g, 'stand_in.now()'))
  }
  await postgres.exec(`update stand_in.clock set speed = ${clockSpeed}`)
  const published = await postgres.query<{ tablename: string }>('select tablename from pg_publication_tables')
  for (const { tablename } of published.rows) {
    await postgres.exec(`create trigger tell after insert or update or delete on public.${identifier(tablename)}
      for each row execute function stand_in.tell()`)
  }
  const listeners: ((change: TableChange) => void)[] = []
  await postgres.listen('changes', (text) => {
    for (const listener of listeners) listener(JSON.parse(text) as TableChange)
  })
  return {
    as: (userId, work) =>
      postgres.transaction(async (transaction) => {
        await transaction.exec(
          userId === SERVICE
            ? 'set local role service_role'
            : `set local role ${userId ? 'authenticated' : 'anon'}; set local request.jwt.sub = ${literal(userId ?? '')}`,
        )
        return work(transaction)
      }),
    query: async <Found>(sql: string) => (await postgres.query<Found>(sql)).rows,
    onChange: (listener) => listeners.push(listener),
    close: () => postgres.close(),
  }
}

export function identifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}

/** Left without a type, so that the column it meets decides. */
export function literal(value: string): string {
  return `'${value.replaceAll("'", "''")}'`
}
