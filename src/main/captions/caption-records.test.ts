import { expect, test, vi } from 'vitest'
import { closeCurrent, getDatabase, openLocal } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getHistoryService } from '../records/history-service.ts'
import { keepCaptions, keepInterruptedCaptions, noteCaptions } from './caption-records.ts'

dataFolderPerTest()

const said = (text: string) => ({ text, wordCount: 2, durationSec: 4 })
const recorded = () =>
  getHistoryService()
    .getAll()
    .entries.map(({ originalText, createdAt }) => [originalText, createdAt])

test('captions that the database refuses, or that the program was killed in, are recorded later with their time, once', () => {
  vi.useFakeTimers({ now: 1000 })
  noteCaptions('refused', said('first'))
  const database = getDatabase().$client
  database.exec('ALTER TABLE history RENAME TO hidden')
  expect(() => keepCaptions('refused', said('first words'))).toThrow()
  database.exec('ALTER TABLE hidden RENAME TO history')
  vi.advanceTimersByTime(15_000)
  expect(recorded()).toEqual([['first words', 1000]])

  noteCaptions('killed', said('last words'))
  const killedAt = Date.now()
  vi.advanceTimersByTime(60_000)
  closeCurrent()
  openLocal()
  keepInterruptedCaptions()
  keepInterruptedCaptions()
  expect(recorded()).toEqual([
    ['last words', killedAt],
    ['first words', 1000],
  ])
  vi.useRealTimers()
})
