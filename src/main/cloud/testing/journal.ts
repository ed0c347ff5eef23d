import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'

/** What the user did to a row, or to one field of it: the text that it got, or null for the row's end. */
export interface Edit {
  entity: SyncEntity | `${SyncEntity}.${string}`
  id: string
  text: string | null
}

const path = () => join(app.getPath('userData'), 'edits')

/** Outlives the program, which may end at any moment. */
export function note(entity: Edit['entity'], id: string, text: string | null): void {
  appendFileSync(path(), `${JSON.stringify({ entity, id, text } satisfies Edit)}\n`)
}

/** In their order. */
export function notedEdits(): Edit[] {
  if (!existsSync(path())) return []
  const lines = readFileSync(path(), 'utf8').split('\n').filter(Boolean)
  return lines.map((line) => JSON.parse(line) as Edit)
}
