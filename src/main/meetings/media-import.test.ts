import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { FileTranscriptionResult } from '../../shared/meetings/meetings.ts'
import { pcmToWav } from '../audio/wav.ts'
import { openForUser } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { FileTranscriptionService } from '../file-transcription/file-transcription-service.ts'
import { buildImportedMeetingTranscript } from './imported-recording.ts'
import { type FileTranscriber, importRecording } from './media-import.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { getSessions } from './meeting-records.ts'

const data = dataFolderPerTest()

const segment = (start: number, text: string) => ({ start, end: start + 1, text, confidence: 1 })
const result: FileTranscriptionResult = {
  jobId: 'job',
  filePath: '/x/주간회의.mp3',
  fileName: '주간회의.mp3',
  fullText: '안녕 하세요',
  segments: [segment(0, '안녕'), segment(3, ' '), segment(65.4, ' 하세요 ')],
  totalDurationSec: 3723.5,
  processingTimeMs: 5,
}

function transcriber(answer: Partial<FileTranscriptionResult> = {}, meanwhile = () => {}): FileTranscriber {
  return {
    cancel() {},
    async startTranscription(_path, _language, { onConverted }) {
      const wav = data.path('converted.wav')
      writeFileSync(wav, 'sound')
      await onConverted(wav)
      meanwhile()
      return { ...result, ...answer }
    },
  }
}
const leftSound = () => readdirSync(data.path('meeting-audio'))

test('a file becomes a finished meeting with its sound, and nothing else runs meanwhile', async () => {
  const importing = importRecording(transcriber(), result.filePath)
  await expect(importRecording(transcriber(), 'b')).rejects.toMatchObject({ code: ErrorCode.MeetingAlreadyRecording })
  await expect(getMeetingModeService().startRecording()).rejects.toThrow('이미 실행 중')
  const meeting = await importing
  expect(meeting).toMatchObject({
    title: '주간회의',
    status: 'completed',
    rawTranscript: '[00:00] 안녕\n[01:05] 하세요',
    durationMs: 3_723_500,
  })
  expect(readFileSync(meetingAudioFilePathSync(meeting.id), 'utf8')).toBe('sound')
})

test('a forced start cancels the import and waits for its end', async () => {
  const { promise, reject } = Promise.withResolvers<never>()
  const cancel = vi.fn(() => reject(new VyraError(ErrorCode.FileTranscriptionCancelled, 'cancelled')))
  const importing = importRecording({ cancel, startTranscription: () => promise }, 'a').catch(({ code }) => code)
  const meetings = getMeetingModeService()
  expect(meetings.getStateInfo().isImporting).toBe(true)
  await expect(meetings.startRecording()).rejects.toMatchObject({ reason: { key: 'meetings.failure.importing' } })
  await meetings.forceReset()
  expect([await importing, meetings.getStateInfo().isImporting]).toEqual([ErrorCode.FileTranscriptionCancelled, false])
})

test.each([
  ['nobody speaks', transcriber({ segments: [], fullText: ' ' }), ErrorCode.MeetingProcessingFailed],
  ['the account changes', transcriber({}, () => openForUser('someone')), ErrorCode.FileTranscriptionCancelled],
])('when %s, neither a meeting nor its sound is left', async (_, failing, code) => {
  await expect(importRecording(failing, 'a')).rejects.toMatchObject({ code })
  expect([getSessions(1, 20).total, leftSound()]).toEqual([0, []])
})

test('who signs in while the file is being converted is told why it was not imported', async () => {
  const converts = new FileTranscriptionService()
  const file = data.path('talk.wav')
  writeFileSync(file, pcmToWav(new Uint8Array(32_000)))
  converts.on('state-changed', (state) => state === 'converting' && openForUser('someone'))
  await expect(importRecording(converts, file)).rejects.toMatchObject({ reason: { key: 'meetings.failure.account' } })
})

test.each([
  ['a.b.c.wav', 'a.b.c'],
  ['.mp4', '.mp4'],
])('%s is titled %s', (fileName, title) => {
  const { rawTranscript, ...imported } = buildImportedMeetingTranscript({ ...result, fileName, segments: [] })
  expect([imported.title, rawTranscript]).toEqual([title, '안녕 하세요'])
})
