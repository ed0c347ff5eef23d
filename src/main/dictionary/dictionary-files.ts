import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { desc, getTableColumns, sql } from 'drizzle-orm'
import { app, type FileFilter } from 'electron'
import {
  type DictionaryImportRow,
  type DictionaryRecord,
  parseDictionaryFile,
  serializeDictionary,
  toDictionaryImportRow,
} from '../../shared/dictionary/file-codec.ts'
import { dictionaryIdentityKey, isUniqueConstraintViolation } from '../../shared/dictionary/policy.ts'
import type {
  DictionaryEntry,
  DictionaryFormat,
  DictionaryImportOutcome,
  DictionaryImportRequest,
} from '../../shared/dictionary/types.ts'
import { causeOf, ErrorCode, errorFrom, reasonOf, VyraError } from '../../shared/errors.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dictionary } from '../data/tables.ts'
import { writeUserFileAtomically } from '../system/atomic-file.ts'
import { decodeText } from '../system/decode-text.ts'
import { getLogger } from '../system/logger.ts'
import { askForFileToOpen, askWhereToSave } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { invalidateTranscriptGlossary } from './transcript-glossary-service.ts'

const log = getLogger('DictionaryService')

export async function exportDictionary({ format }: { format: DictionaryFormat }): Promise<string> {
  const entries = getDatabase().select().from(dictionary).orderBy(desc(dictionary.createdAt)).all()
  const text = serializeDictionary(entries, format)
  const path = await askWhereToExport(format)
  if (!path) throw new VyraError(ErrorCode.DictionaryExportFailed, 'Export cancelled').because('error.cancelled')
  try {
    writeUserFileAtomically(path, text)
  } catch (thrown) {
    throw errorFrom(thrown, ErrorCode.DictionaryExportFailed, 'Failed to write dictionary export')
  }
  log.info(`Dictionary exported (${entries.length} entries, ${format})`)
  return path
}

/** Takes a file as a whole or not at all; entries that are there already are skipped. */
export async function importDictionary({
  filePath,
  format,
}: DictionaryImportRequest): Promise<DictionaryImportOutcome> {
  if (format !== 'json' && format !== 'csv') {
    throw new VyraError(ErrorCode.DictionaryImportInvalidFormat, `Unsupported dictionary format: ${format}`)
  }
  const text = await readText(filePath)
  let records: DictionaryRecord[]
  try {
    records = parseDictionaryFile(text, format)
  } catch (thrown) {
    throw errorFrom(thrown, ErrorCode.DictionaryImportInvalidFormat, 'Invalid dictionary file')
  }
  if (records.length === 0) {
    throw new VyraError(ErrorCode.DictionaryImportInvalidFormat, 'No entries in the dictionary file').because(
      'error.noWords',
    )
  }
  const outcome = getDatabase().transaction(() => importRecords(records))
  const { imported, skipped, errors } = outcome
  log.info(`Dictionary import: ${imported} imported, ${skipped} skipped, ${errors} errors`)
  if (imported > 0) invalidateTranscriptGlossary()
  return outcome
}

export function askWhatToImport(format: DictionaryFormat): Promise<string | undefined> {
  const filter = filterOf(format)
  // Spreadsheets also save tables as text.
  if (format === 'csv') filter.extensions.push('txt', 'tsv')
  return askForFileToOpen({
    title: getPopupTranslator()('dictionary.import'),
    properties: ['openFile'],
    filters: [filter],
  })
}

function askWhereToExport(format: DictionaryFormat): Promise<string | undefined> {
  const name = `vyra-dictionary-${new Date().toISOString().slice(0, 10)}.${format}`
  return askWhereToSave({
    title: getPopupTranslator()('dictionary.export'),
    defaultPath: join(app.getPath('documents'), name),
    filters: [filterOf(format)],
  })
}

function filterOf(format: DictionaryFormat): FileFilter {
  return format === 'csv' ? { name: 'CSV', extensions: ['csv'] } : { name: 'JSON', extensions: ['json'] }
}

async function readText(path: string): Promise<string> {
  try {
    return decodeText(await readFile(path))
  } catch (thrown) {
    const error = new VyraError(ErrorCode.DictionaryImportFailed, `Failed to read dictionary file: ${causeOf(thrown)}`)
    throw error.because(reasonOf(thrown)?.key ?? 'error.dictionaryFile')
  }
}

function importRecords(records: DictionaryRecord[]): DictionaryImportOutcome {
  const now = Date.now()
  const outcome = { imported: 0, skipped: 0, errors: 0 }
  const stored = { category: dictionary.category, word: dictionary.word }
  const known = new Set(getDatabase().select(stored).from(dictionary).all().map(identityOf))
  const insert = prepareInsert()
  for (const record of records) {
    const row = toDictionaryImportRow(record, now)
    // A word with a damaged letter in it corrects nothing.
    if (!row.ok || row.value.word.includes('\ufffd')) outcome.errors++
    else if (known.has(identityOf(row.value)) || !insert(row.value)) outcome.skipped++
    else {
      outcome.imported++
      known.add(identityOf(row.value))
    }
  }
  return outcome
}

/** Prepared once: that is most of the work of an insert, and files have thousands of rows. */
function prepareInsert(): (row: DictionaryImportRow) => boolean {
  const columns = Object.keys(getTableColumns(dictionary)) as (keyof DictionaryEntry)[]
  const placeholders = Object.fromEntries(columns.map((column) => [column, sql.placeholder(column)]))
  const statement = getDatabase()
    .insert(dictionary)
    .values(placeholders as never)
    .prepare()
  return (row) => {
    const id = randomUUID()
    try {
      statement.run({ ...row, id })
    } catch (thrown) {
      // Anything but a duplicate, a full disk for one, ends the import and undoes it.
      if (isUniqueConstraintViolation(thrown)) return false
      throw thrown
    }
    syncQueue.pushOne('dictionary', id, [])
    return true
  }
}

function identityOf({ category, word }: Pick<DictionaryEntry, 'category' | 'word'>): string {
  return `${category}|${dictionaryIdentityKey(word)}`
}
