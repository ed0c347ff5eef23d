import { mkdirSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createFsRecordingStore } from '../audio/recording-store.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getHistoryService } from '../records/history-service.ts'
import { forgetRecording, keepInterruptedDictations, notingRecordings } from './interrupted-dictations.ts'

const folder = dataFolderPerTest()

test('a recording whose program was killed becomes a failed record of its time at the next start, once', async () => {
  const spokenAt = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now: spokenAt })
  mkdirSync(folder.path('recordings'))
  const store = notingRecordings(createFsRecordingStore())
  const path = await store.save('killed', new Uint8Array(64_000))
  await store.save('finished', new Uint8Array(64_000))
  forgetRecording('finished')
  vi.setSystemTime(spokenAt + 60_000)
  keepInterruptedDictations()
  keepInterruptedDictations()
  vi.useRealTimers()
  expect(getHistoryService().getAll().entries).toMatchObject([
    { status: 'error', audioLocalPath: path, createdAt: spokenAt },
  ])
})
