import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { closeCurrent, getDatabase, getUserDbPath, LOCAL_USER_ID, openLocal } from '../src/main/data/database.ts'
import { getDictionaryService } from '../src/main/dictionary/dictionary-service.ts'
import { getHistoryService } from '../src/main/records/history-service.ts'
import { getUnifiedSearchService } from '../src/main/records/unified-search-service.ts'
import { report } from './support/figures.ts'
import { generateRecords, sentence } from './support/generated-records.ts'

const TERMS = 5000

const folder = mkdtempSync(join(tmpdir(), 'vyra-data-'))
app.setPath('userData', folder)
const write = process.stdout.write.bind(process.stdout)
// The program's log would bury the figures.
process.stdout.write = (text: string | Uint8Array) => String(text).startsWith('[') || write(text)
try {
  generateRecords(getUserDbPath(LOCAL_USER_ID))
  measure('first opening of an early version’s database', openLocal, 1)
  measure('opening the database', () => {
    closeCurrent()
    openLocal()
  })

  const history = getHistoryService()
  const search = (query: string) => () => getUnifiedSearchService().search({ query })
  measure('first page of the history', () => history.getAll())
  measure('statistics', () => history.getStats())
  measure('search for a common word', search('project'))
  measure('search for a rare word', search('qzx'))
  measure('search for two letters', search('re'))
  measure('search for two syllables', search('회의'))

  const ids = getDatabase().$client.prepare('SELECT id FROM history LIMIT 100').pluck().all() as string[]
  const nextId = () => ids.pop() ?? ''
  measure('new title for an entry', () => history.update({ id: nextId(), title: 'Title' }))
  measure('deleting an entry', () => history.delete(nextId()))
  measure('clearing the history', () => history.deleteAll(), 1)

  const terms = Array.from({ length: TERMS }, (_, id) => `Term${id},"텀${id}, 터엄${id}"`)
  const filePath = join(folder, 'terms.csv')
  writeFileSync(filePath, ['word,pronunciation', ...terms].join('\n'))
  await getDictionaryService().importDictionary({ filePath, format: 'csv' })
  const dictated = sentence(80)
  measure(`correcting a dictation with ${TERMS} terms`, () =>
    getDictionaryService().applyDictionaryCorrections(dictated),
  )
} finally {
  closeCurrent()
  rmSync(folder, { recursive: true, force: true })
}

function measure(figure: string, work: () => unknown, rounds = 20) {
  const durations = Array.from({ length: rounds }, () => {
    const startedAt = performance.now()
    work()
    return performance.now() - startedAt
  })
  report(figure, durations)
}
