import { existsSync, mkdtempSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import { readNumbers } from '../speech-engine/spoken-numbers.ts'
import type { MeetingLiveSession } from '../src/shared/meetings/meetings.ts'
import { until } from './support/display.ts'
import { ask, type Program } from './support/program.ts'
import { getMeeting, numbersIn, prepareMeetingRoom } from './support/recorded-meetings.ts'
import { removeFolder } from './support/remove-folder.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-losses-'))
const room = prepareMeetingRoom(
  folder,
  Array.from({ length: 40 }, (_, turn) => ({ words: turn % 5 === 4 ? 30 : 4, pauseSeconds: 1.2 })),
)
let program: Program

beforeEach(async () => {
  program = await room.start()
})
afterEach(() => program?.stop())
afterAll(() => removeFolder(folder))

test.each(['while it records', 'while it stops'])(
  'killed %s, a program has all that was said, corrected and noted at its next start',
  async (moment) => {
    const { sessionId } = await ask<{ sessionId: string }>(program, 'meetingMode.startRecording')
    const recorded = join(room.dataFolder, 'meeting-audio', `${sessionId}.wav.part`)
    // A busy machine's microphone begins late.
    let microphoneBeganAt = Number.POSITIVE_INFINITY
    const end = Date.now() + 8000
    const notes: string[] = []
    const corrections = new Map<string, string>()
    while (Date.now() < end) {
      const note = `note ${notes.length}`
      await ask(program, 'meetingMode.addMemo', { content: note })
      notes.push(note)
      const { segments } = await ask<MeetingLiveSession>(program, 'meetingMode.getLiveSession')
      const line = segments.at(-1)
      if (line && !corrections.has(line.id)) {
        const text = `${line.text} (corrected)`
        await ask(program, 'meetingMode.editSegment', { sessionId, segmentId: line.id, text })
        corrections.set(line.id, text)
      }
      microphoneBeganAt = Math.min(microphoneBeganAt, Date.now() - statSync(recorded).size / 32)
      await delay(300)
    }
    const isStopped = moment === 'while it stops'
    if (isStopped) {
      ask(program, 'meetingMode.stopRecording').catch(() => {})
      await delay(200 * Math.random())
    }
    const killedAt = Date.now()
    process.kill(program.pid, 'SIGKILL')
    await program.stop()
    program = await room.start()

    const meeting = await until('all words', async () => {
      const found = await getMeeting(program, sessionId)
      return found.status === 'completed' && !found.gaps?.words ? found : undefined
    })
    const sound = room.soundOf(sessionId)
    const spoken = numbersIn(sound)
    const lostMs = killedAt - microphoneBeganAt - sound.length / 32
    console.log(`killed ${moment}: ${spoken.length} words, ${corrections.size} corrected, ${lostMs} ms of sound lost`)
    expect(spoken).toEqual(Array.from(spoken, (_, index) => index + 1))
    isWritten(meeting.rawTranscript, spoken, isStopped)
    expect(meeting.memos.map(({ content }) => content)).toEqual(notes)
    const edited = (meeting.editedTranscript ?? '').split('\n').filter((line) => line.endsWith('(corrected)'))
    expect(edited.map((line) => line.replace(/^\[\d+:\d+\] /, ''))).toEqual([...corrections.values()])
    if (!isStopped) expect(meeting.gaps).toEqual({ isCutOff: true })
    if (!isStopped) expect(lostMs).toBeLessThan(300)
  },
)

test.each(['before', 'during', 'at the stop of'] as const)(
  'a speech engine that hangs %s a meeting costs none of its words, and does not outlive the program',
  async (moment) => {
    const stopEngine = () => process.kill(engineOf(program), 'SIGSTOP')
    if (moment === 'before') stopEngine()
    const { sessionId } = await ask<{ sessionId: string }>(program, 'meetingMode.startRecording')
    await delay(5000)
    if (moment === 'during') stopEngine()
    await delay(5000)
    if (moment === 'at the stop of') stopEngine()
    const began = Date.now()
    await ask(program, 'meetingMode.stopRecording')
    const stoppedMs = Date.now() - began
    const meeting = await until('all words', async () => {
      const found = await getMeeting(program, sessionId)
      return found.gaps?.words ? undefined : found
    })
    console.log(`hung ${moment}: saved after ${stoppedMs} ms, complete after ${Date.now() - began} ms`)
    expect(meeting.status).toBe('completed')
    isWritten(meeting.rawTranscript, numbersIn(room.soundOf(sessionId)), true)

    const engine = engineOf(program)
    stopEngine()
    await program.stop()
    await until('the end of the engine', () => !existsSync(`/proc/${engine}`) || isDefunct(engine))
  },
)

/** Captions leave out what is shorter than 0.8 s when they are stopped. */
function isWritten(transcript: string | null, spoken: number[], isStopped: boolean): void {
  const written = readNumbers(transcript ?? '')
  expect(written).toEqual(spoken.slice(0, written.length))
  expect(spoken.length - written.length).toBeLessThanOrEqual(isStopped ? 2 : 0)
}

function engineOf({ pid }: Program): number {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ')
  const isEngine = (child: string) => {
    try {
      return readFileSync(`/proc/${child}/cmdline`, 'utf8').includes('speech-engine/development.ts')
    } catch {
      // Others come and go.
      return false
    }
  }
  return Number(children.find(isEngine))
}

/** Ended, although nobody has asked how. */
function isDefunct(pid: number): boolean {
  return / Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
}
