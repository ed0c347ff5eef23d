import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { getSyncState } from '../data/sync-state.ts'
import type { RemoteRow } from './remote-port.ts'
import type { SyncContext, TableAdapter } from './sync-types.ts'

/**
 * The form of a synced table has a number, which grows with its columns. An earlier version of the program reads
 * past a column that it doesn't know, and remembers the rows as read. Each form is therefore read for itself from
 * its first row on, before anything is sent in it: whole rows go out, and an empty column would empty the server's.
 */
type GrowingTable = Pick<TableAdapter, 'entity' | 'growth'>

/** Under which this database remembers how far it has read the table in its present form. */
export function readingName({ entity, growth }: GrowingTable): string {
  return nameOfForm(entity, formOf(growth))
}

/** The columns that this database has never read, though it has read the table before. */
export function unreadColumns({ entity, growth }: GrowingTable): readonly string[] {
  const forms = Array.from({ length: formOf(growth) }, (_, index) => index + 1)
  const isKnown = (mark: string) => (form: number) => getSyncState(`${mark}:${nameOfForm(entity, form)}`) !== null
  // A first reading that was cut off has left rows as well.
  const read = forms.findLast(isKnown('cursor')) ?? forms.find(isKnown('place'))
  return (read && growth?.columns.slice(read - 1).flat()) || []
}

/** Fills in what a local row lacks, though a change of it waits and the rest of it stays as it is here. */
export async function takeColumns(
  adapter: TableAdapter,
  row: RemoteRow,
  columns: readonly string[],
  context: SyncContext,
): Promise<void> {
  const own = adapter.growth?.toRemote(String(row.id), context.userId)
  if (!own) return
  const empty = columns.filter((column) => !own[column])
  const taken = Object.fromEntries(empty.map((column) => [column, row[column]]))
  await adapter.applyRemote({ ...own, updated_at: row.updated_at, ...taken }, context)
}

function formOf(growth: TableAdapter['growth']): number {
  return 1 + (growth?.columns.length ?? 0)
}

/** The first form has the bare name, under which every version remembers it. */
function nameOfForm(entity: SyncEntity, form: number): string {
  return form === 1 ? entity : `${entity}:${form}`
}
