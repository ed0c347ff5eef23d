import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createFsRecordingStore } from '../audio/recording-store.ts'
import { pcmToWav } from '../audio/wav.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getHistoryService } from '../records/history-service.ts'
import {
  forgetRecording,
  keepInterruptedDictations,
  notingRecordings,
  RecordingDraft,
} from './interrupted-dictations.ts'
import { RecordedAudio } from './session-run.ts'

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

test('a long dictation whose program was killed while it was spoken is in the records, a cancelled or secret one is not', async () => {
  const audio = new RecordedAudio()
  let second = 1
  const intoPasswordFieldAt = (begin: number) => async () => second >= begin
  const drafts = [
    new RecordingDraft('killed', intoPasswordFieldAt(99)),
    new RecordingDraft('cancelled', intoPasswordFieldAt(99)),
    new RecordingDraft('secret', intoPasswordFieldAt(1)),
    new RecordingDraft('secret in the end', intoPasswordFieldAt(30)),
  ]
  for (; second <= 40; second++) {
    audio.append(new Uint8Array(32_000).fill(second))
    for (const draft of drafts) await draft.follow(audio)
  }
  drafts[1]?.discard()
  keepInterruptedDictations()
  const { entries } = getHistoryService().getAll()
  expect(entries).toMatchObject([{ status: 'error', duration: expect.closeTo(40, 1) }])
  const path = folder.path('recordings', 'killed.wav')
  expect(readFileSync(path)).toEqual(pcmToWav(audio.merge()))
  expect(readdirSync(folder.path('recordings'))).toEqual(['killed.wav'])
})
