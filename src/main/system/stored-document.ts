import { readFileSync, renameSync } from 'node:fs'
import { isRecord } from '../../shared/is-record.ts'
import { whileBusy } from './atomic-file.ts'
import { LateListener } from './late-listener.ts'
import { getLogger } from './logger.ts'

const log = getLogger('StoredDocument')
const damage = new LateListener<string>()

/** For whoever tells the user that a damaged document was set aside, whose new path it gets. */
export const onDocumentSetAside = (tell: (path: string) => void) => damage.listen(tell)

/**
 * A JSON document as its file holds it, or nothing where there is no file. A damaged one is set aside.
 * One that can't be read for now (locked, no access) is a failure: whoever went on without it would
 * write over it.
 */
export function readStoredDocument(path: string): { text: string; document: Record<string, unknown> } | undefined {
  let text: string
  try {
    text = whileBusy(() => readFileSync(path, 'utf8'))
  } catch (thrown) {
    if ((thrown as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw thrown
  }
  const document = parse(text)
  if (document) return { text, document }
  const aside = `${path}.damaged-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}`
  whileBusy(() => renameSync(path, aside))
  log.error(`A damaged file was set aside as ${aside}; starting anew`)
  damage.tell(aside)
  return undefined
}

function parse(text: string): Record<string, unknown> | undefined {
  try {
    // Some editors put a byte-order mark in front, which JSON doesn't know.
    const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''))
    return isRecord(value) ? value : undefined
  } catch {
    // The parser's message quotes the text, which may hold a credential.
    return undefined
  }
}
