import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { HistoryEntry } from '../../src/shared/records/types.ts'
import { ask, type Program } from './program.ts'

interface SampleRecord {
  text: string
  title?: string
  tags?: string[]
  /** How long ago it was dictated. */
  minutesAgo?: number
  audioPath?: string
  /** Of a dictation that failed. */
  errorCode?: number
}

/** The program's own database. */
export function openRecords(dataFolder: string): Database.Database {
  return new Database(join(dataFolder, 'users/_local/vyra.db'))
}

/** Writes records as earlier runs of the program would have left them; a page that is open doesn't hear of it. */
export function writeRecords(dataFolder: string, records: readonly SampleRecord[]): void {
  const database = openRecords(dataFolder)
  const insertRecord = database.prepare(
    `INSERT INTO history (id, original_text, title, mode, status, duration, word_count, audio_local_path, error_code, created_at, updated_at)
     VALUES (?, ?, ?, 'dictation', ?, 2, ?, ?, ?, ?, ?)`,
  )
  const insertTag = database.prepare('INSERT INTO memo_tags (id, history_id, tag, created_at) VALUES (?, ?, ?, ?)')
  const now = Date.now()
  database.transaction(() => {
    for (const { text, title, tags = [], minutesAgo = 0, audioPath, errorCode } of records) {
      const id = crypto.randomUUID()
      const createdAt = now - minutesAgo * 60_000
      const words = text.split(/\s+/).length
      const status = errorCode === undefined ? 'completed' : 'error'
      insertRecord.run(
        ...[id, text, title ?? null, status, words, audioPath ?? null, errorCode?.toString() ?? null],
        ...[createdAt, createdAt],
      )
      for (const tag of tags) insertTag.run(crypto.randomUUID(), id, tag, createdAt)
    }
  })()
  database.close()
}

export async function newestRecord(program: Pick<Program, 'main'>): Promise<HistoryEntry | undefined> {
  const { entries } = await ask<{ entries: HistoryEntry[] }>(program, 'history.getAll', { pageSize: 1 })
  return entries[0]
}

const SENTENCES = [
  'Please move the release to Thursday and tell the support team before noon.',
  '다음 주 수요일 오후 두 시에 디자인 검토 회의를 잡아 주세요.',
  'Thanks for the quick answer. I have two small remarks about the contract.',
  '고객사에서 보내온 견적서를 검토했습니다. 유지보수 기간을 일 년으로 늘려 달라고 하려고 합니다.',
]

/** The newest first, a few minutes apart. */
export function manyRecords(count: number): SampleRecord[] {
  return Array.from({ length: count }, (_, index) => ({
    text: `${SENTENCES[index % SENTENCES.length]} ${index}`,
    tags: index % 10 === 0 ? ['work'] : [],
    minutesAgo: index * 7,
  }))
}
