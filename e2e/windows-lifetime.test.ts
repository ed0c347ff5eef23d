import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { until } from './support/display.ts'
import { getMeeting } from './support/recorded-meetings.ts'
import { newestRecord } from './support/records.ts'
import { startWindowsSession, type WindowsSession } from './support/windows/session.ts'

const CAPTION_KEYS = 'ctrl+shift+Alt_R'

let session: WindowsSession
beforeAll(async () => {
  session = await startWindowsSession({ soundEnabled: false })
})
afterAll(() => session?.stop())

test('captions show what is said while somebody goes on typing', async () => {
  const { engine, machine, program, logged, reads } = session
  engine({ text: 'What the video says.' })
  await machine.open('Notepad', 'notepad')
  await machine.display.press(CAPTION_KEYS)
  await logged(/CaptionState: starting -> active/)
  await machine.display.type('typed meanwhile')
  const overlay = await program.popup('caption-overlay')
  await until('the caption', async () => (await overlay.textContent('#lines'))?.includes('What the video says.'))
  await reads('typed meanwhile')
  await machine.display.press(CAPTION_KEYS)
  await logged(/CaptionState: stopping -> inactive/)
  await until('the record', async () => {
    const record = await newestRecord(program)
    return record?.mode === 'caption' && record.originalText.includes('What the video says.')
  })
})

test('a second start is left to the first, and a quit leaves nothing behind but data and settings', async () => {
  const { program, machine, logged, set } = session
  expect(await program.startAgain('vyra-voice://somewhere-else')).toBe(0)
  await logged(/Unknown deep link host/)
  await set({ theme: 'dark' })
  expect(await program.stop()).toBe(0)
  expect(machine.running().filter((line) => /speech-engine|sox|powershell/.test(line))).toEqual([])
  const settings = join(machine.home, 'AppData/Roaming/vyra-voice/vyra-voice-config.json')
  expect(JSON.parse(readFileSync(settings, 'utf8')).theme).toBe('dark')
  await session.restart()
  expect(await session.ask('config.get', { key: 'theme' })).toBe('dark')
})

test('a meeting outlives a program that is killed', async () => {
  const { ask, program, machine } = session
  const { sessionId } = await ask<{ sessionId: string }>('meetingMode.startRecording')
  const sound = join(machine.home, 'AppData/Roaming/vyra-voice/meeting-audio', `${sessionId}.wav`)
  await until('a second of sound', () => (statSync(`${sound}.part`, { throwIfNoEntry: false })?.size ?? 0) > 32_000)
  await program.kill()
  await session.restart()
  await until('the sound', () => existsSync(sound))
  // What wasn't written down before the end is written from the sound.
  const words = async () => (await getMeeting(session.program, sessionId)).rawTranscript ?? undefined
  expect(await until('its words', words)).toContain('What the video says.')
})
