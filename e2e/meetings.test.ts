import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MeetingLiveSession, MeetingSessionDetail } from '../src/shared/meetings/meetings.ts'
import { until } from './support/display.ts'
import { ask as askOf, type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-meetings-'))
const dataFolder = join(folder, 'data')
const scriptFile = join(folder, 'engine.json')

let program: Program
const start = () =>
  startProgram({
    dataFolder,
    settings: { language: 'en', onboardingCompleted: true },
    environment: { MICROPHONE_WAV: SPEECH, SPEECH_ENGINE_SCRIPT: scriptFile },
  })

beforeAll(async () => {
  pretendSpeechModel(dataFolder)
  writeFileSync(scriptFile, JSON.stringify({ text: '예산을 늘립시다' }))
  program = await start()
})
afterAll(async () => {
  await program?.stop()
  removeFolder(folder)
})

const ask = <Answer>(request: string, argument?: unknown) => askOf<Answer>(program, request, argument)
const audioOf = (sessionId: string) => join(dataFolder, 'meeting-audio', `${sessionId}.wav`)

test('what is said, corrected and noted is in the saved meeting and in its files', async () => {
  const { sessionId } = await ask<{ sessionId: string }>('meetingMode.startRecording')
  const line = await until('a line', async () => {
    const live = await ask<MeetingLiveSession>('meetingMode.getLiveSession')
    return live.segments[0]
  })
  await ask('meetingMode.editSegment', { sessionId, segmentId: line.id, text: '예산을 줄입시다' })
  await ask('meetingMode.addMemo', { content: '누가?' })
  await ask('meetingMode.stopRecording')
  const meeting = await until('all words', async () => {
    const found = await ask<MeetingSessionDetail>('meetingMode.getSession', { sessionId })
    return found.gaps?.words ? undefined : found
  })
  expect(meeting).toMatchObject({
    status: 'completed',
    rawTranscript: expect.stringMatching(/^\[00:\d\d\] 예산을 늘립시다/),
    // What was said while the engine still started is written down later, before this line.
    editedTranscript: expect.stringMatching(/^\[00:\d\d\] 예산을 줄입시다/m),
    memos: [{ content: '누가?' }],
  })
  const sound = readFileSync(audioOf(sessionId))
  expect(sound.readUInt32LE(40)).toBe(sound.length - 44)

  const transcript = join(folder, 'transcript.txt')
  expect(await ask('meetingMode.exportTranscript', { sessionId, targetPath: transcript })).toBe(transcript)
  expect(readFileSync(transcript, 'utf8')).toBe(meeting.editedTranscript)
  await ask('meetingMode.deleteSession', { sessionId })
  expect(statSync(audioOf(sessionId), { throwIfNoEntry: false })).toBeUndefined()
})
