import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'

/** The "templates" of a machine-wide document from before lists belonged to accounts, if it holds any. */
export function readLegacyList<Item>(documentName: string): Item[] | undefined {
  try {
    const text = readFileSync(join(app.getPath('userData'), `${documentName}.json`), 'utf8')
    const { templates } = JSON.parse(text) as { templates?: unknown }
    return Array.isArray(templates) && templates.length > 0 ? (templates as Item[]) : undefined
  } catch {
    return undefined
  }
}
