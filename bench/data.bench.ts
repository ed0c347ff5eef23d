import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { closeCurrent, getUserDbPath, LOCAL_USER_ID, openLocal } from '../src/main/data/database.ts'
import { getHistoryService } from '../src/main/records/history-service.ts'
import { getUnifiedSearchService } from '../src/main/records/unified-search-service.ts'
import { tellDurations, timed } from './support/figures.ts'
import { generateRecords } from './support/generated-records.ts'

const ROUNDS = 20

const folder = mkdtempSync(join(tmpdir(), 'vyra-data-'))
app.setPath('userData', folder)
try {
  generateRecords(getUserDbPath(LOCAL_USER_ID))
  openLocal()
  await measure('first page', () => getHistoryService().getAll())
  for (const [kind, query] of [
    ['common word', 'project'],
    ['rare word', 'qzx'],
    ['word of two syllables', '회의'],
  ] as const) {
    await measure(`search for a ${kind}`, () => getUnifiedSearchService().search({ query }))
  }
} finally {
  closeCurrent()
  rmSync(folder, { recursive: true, force: true })
}
process.exit()

async function measure(what: string, work: () => unknown) {
  const durations: number[] = []
  for (let round = 0; round < ROUNDS; round++) durations.push(await timed(work))
  tellDurations(`100,000 records, ${what}`, durations)
}
