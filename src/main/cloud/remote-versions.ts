import { readPages } from './cursor.ts'
import type { RemoteRow } from './remote-port.ts'
import type { SyncRun } from './sync-run.ts'
import type { TableAdapter } from './sync-types.ts'

const PAGE_SIZE = 1000

/** The id and the time of every row that the server has of this table. */
export async function* readRemoteVersions(run: SyncRun, { entity, filters }: TableAdapter): AsyncGenerator<RemoteRow> {
  const pages = readPages(run.context.remote, {
    table: entity,
    userId: run.context.userId,
    cursorColumn: 'updated_at',
    limit: PAGE_SIZE,
    columns: 'id,updated_at',
    filters,
  })
  for await (const page of pages) {
    run.checkpoint()
    yield* page
  }
  run.checkpoint()
}
