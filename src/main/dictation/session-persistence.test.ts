import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { ZaredSession } from '../../shared/dictation/session.ts'
import { createFsRecordingStore } from '../audio/recording-store.ts'
import { getDatabase } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getHistoryService } from '../records/history-service.ts'
import { keepInterruptedDictations, notingRecordings } from './interrupted-dictations.ts'
import { keepFailedDictation, persistCompletedZaredSessionSafe } from './session-persistence.ts'
import { isPasswordFocused } from './text-around-caret.ts'

vi.mock(import('./text-around-caret.ts'), () => ({ isPasswordFocused: vi.fn(async () => true) }) as never)
dataFolderPerTest()

async function complete(id: string, willInsert: boolean, hasFailed = false) {
  const audioPath = await notingRecordings(createFsRecordingStore()).save(id, new Uint8Array(64_000))
  const session = { id, transcription: 'open sesame', processedText: null, audioBufferDurationMs: 2000 } as ZaredSession
  if (hasFailed) await keepFailedDictation({ session, errorCode: 0, audioPath })
  else await persistCompletedZaredSessionSafe(vi.fn(), { session, finalText: 'open sesame', audioPath, willInsert })
  keepInterruptedDictations()
  return { isRecorded: getHistoryService().getAll().total > 0, hasSound: existsSync(audioPath ?? '') }
}

test('what was dictated into a password field leaves neither a record nor its sound', async () => {
  expect(await complete('secret', true)).toEqual({ isRecorded: false, hasSound: false })
  expect(await complete('failed secret', true, true)).toEqual({ isRecorded: false, hasSound: false })
  expect(await complete('nowhere', false)).toEqual({ isRecorded: true, hasSound: true })
  vi.mocked(isPasswordFocused).mockResolvedValue(false)
  expect(await complete('letter', true)).toEqual({ isRecorded: true, hasSound: true })
})

test('a dictation that a full disk keeps out of the records is there soon after there is room', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  vi.mocked(isPasswordFocused).mockResolvedValue(false)
  await complete('before', true)
  const { $client } = getDatabase()
  const pages = $client.pragma('page_count', { simple: true })
  $client.pragma(`max_page_count = ${pages}`)
  const transcription = 'word '.repeat(200_000)
  const session = { id: 'full', transcription, processedText: null, audioBufferDurationMs: 2000 } as ZaredSession
  const report = vi.fn()
  const completed = { session, finalText: 'All of it', audioPath: null, willInsert: true }
  await persistCompletedZaredSessionSafe(report, completed)
  expect(report.mock.lastCall?.[0].reason).toEqual({ key: 'error.recordWaits' })
  expect(getHistoryService().getAll().total).toBe(1)
  $client.pragma('max_page_count = 1000000')
  vi.advanceTimersByTime(60_000)
  expect(getHistoryService().getAll().total).toBe(2)
})
