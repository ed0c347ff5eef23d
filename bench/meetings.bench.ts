import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { app } from 'electron'
import { getAudioCaptureService } from '../src/main/audio/audio-capture-service.ts'
import { closeCurrent, openLocal } from '../src/main/data/database.ts'
import { markdownToDocx } from '../src/main/meetings/exports/markdown-to-docx.ts'
import { exportTranscript } from '../src/main/meetings/exports/meeting-exports.ts'
import { meetingAudioFilePathSync } from '../src/main/meetings/meeting-audio.ts'
import { MeetingModeService } from '../src/main/meetings/meeting-mode-service.ts'
import { getSession } from '../src/main/meetings/meeting-records.ts'
import { selectTranscriptExcerpts } from '../src/main/meetings/model-work/transcript-excerpts.ts'
import type { MeetingCaptions } from '../src/main/meetings/recording/recording-sources.ts'
import { getUnifiedSearchService } from '../src/main/records/unified-search-service.ts'
import { compare } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const HOUR_MS = 3_600_000
const FIRST_MINUTE_MS = 60_000
const FRAME_MS = 60
const LINE_MS = 7200

setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void
const megabytes = () => {
  collectGarbage()
  const { heapUsed, external } = process.memoryUsage()
  return (heapUsed + external) / 2 ** 20
}

const folder = mkdtempSync(join(tmpdir(), 'vyra-meetings-'))
app.setPath('userData', folder)
try {
  openLocal()
  const captions = Object.assign(new EventEmitter(), {
    getState: () => 'inactive',
    start: async () => {},
    stop: async () => null,
  }) as unknown as MeetingCaptions & EventEmitter
  const meetings = new MeetingModeService({ captions: () => captions })

  mock.timers.enable({ apis: ['setInterval', 'Date'], now: Date.UTC(2026, 0, 5, 9) })
  const { sessionId } = await meetings.startRecording()
  const frame = Buffer.alloc(1920, 1)
  let longest = 0
  const memory: string[] = []
  for (let elapsed = FRAME_MS; elapsed <= 3 * HOUR_MS; elapsed += FRAME_MS) {
    const startedAt = performance.now()
    if (elapsed % LINE_MS === 0) {
      captions.emit('segment', { id: String(elapsed), text: sentence(18), timestamp: Date.now(), isFinal: true })
    }
    getAudioCaptureService().emit('audio-data', { buffer: frame, timestamp: Date.now() })
    mock.timers.tick(FRAME_MS)
    longest = Math.max(longest, performance.now() - startedAt)
    if (elapsed === FIRST_MINUTE_MS || elapsed % HOUR_MS === 0) memory.push(`${megabytes().toFixed(1)} MB`)
  }
  await meetings.stopRecording()
  mock.timers.reset()
  const sound = Math.round(statSync(meetingAudioFilePathSync(sessionId)).size / 2 ** 20)
  console.log(
    `memory after a minute, 1, 2 and 3 hours of recording: ${memory.join(', ')} (${sound} MB of sound on disk)`,
  )
  console.log(`longest that it holds up the program at a time: ${longest.toFixed(1)} ms`)

  const transcript = getSession(sessionId).rawTranscript ?? ''
  const word = transcript.split(' ').at(-2) ?? ''
  await compare({ 'opening a three-hour meeting': () => getSession(sessionId) }, { rounds: 20 })
  await compare({ 'finding it by a word': () => getUnifiedSearchService().search({ query: word }) }, { rounds: 20 })
  await compare({ 'excerpts for a question': () => selectTranscriptExcerpts(transcript, word, 7400) }, { rounds: 20 })
  await compare(
    { 'its transcript as text': () => exportTranscript(sessionId, join(folder, 'transcript.txt')) },
    { rounds: 20 },
  )
  await compare({ 'as much text as Word file': () => markdownToDocx(transcript, 'Meeting') }, { rounds: 5 })
} finally {
  closeCurrent()
  rmSync(folder, { recursive: true, force: true })
}
process.exit()
