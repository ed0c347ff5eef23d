import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type ReleaseFeed, startReleaseFeed } from '../outside/release-feed/feed.ts'
import { DICTATION_KEY_CODE } from './support/dictation.ts'
import { until } from './support/display.ts'
import { pressTwice } from './support/double-press.ts'
import { installUpdatingProgram } from './support/installed.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'
import { confirm, dialogOpens } from './support/system-dialog.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-updates-'))

let feed: ReleaseFeed
let installed: string
let program: Program | undefined

beforeAll(async () => {
  feed = await startReleaseFeed()
  writeFileSync(join(folder, 'engine.json'), JSON.stringify({ text: 'Hello' }))
  installed = installUpdatingProgram(folder, { updateFeed: feed.url, updateSigningKey: feed.publicKeyPem })
})
afterEach(() => program?.stop())
afterAll(() => {
  feed?.stop()
  removeFolder(folder)
})

async function start(dataFolder: string): Promise<Program> {
  pretendSpeechModel(dataFolder)
  program = await startProgram({
    program: installed,
    dataFolder,
    settings: { language: 'en' },
    environment: {
      LOCALAPPDATA: join(folder, 'cache'),
      MICROPHONE_WAV: SPEECH,
      SPEECH_ENGINE_SCRIPT: join(folder, 'engine.json'),
    },
  })
  return program
}

test.each([
  {
    running: 'meeting',
    recordings: 'meeting-audio',
    begin: async ({ main, dataFolder }: Program) => {
      await main.evaluate('desktopApi.meetingMode.startRecording()')
      const sound = join(dataFolder, 'meeting-audio')
      await until('sound', () => existsSync(sound) && readdirSync(sound).length > 0)
    },
  },
  {
    running: 'dictation',
    recordings: 'recordings',
    begin: async ({ display, popup }: Program) => {
      // With a key held, the question couldn't be answered by another.
      pressTwice(display.name, DICTATION_KEY_CODE)
      const tip = await popup('recording-tip')
      await until('sound', async () => (await tip.getAttribute('#tip', 'data-state')) === 'recording')
      await new Promise((resolve) => setTimeout(resolve, 1500))
    },
  },
])('the installed program updates itself when asked to, and saves a running $running first', async (given) => {
  const { running, recordings, begin } = given
  const program = await start(join(folder, running))
  const { main, dataFolder, display } = program
  // The installer notes which recordings it finds.
  const ran = join(folder, `ran-${running}`)
  feed.release('1.1.0', `#!/bin/sh\nls ${join(dataFolder, recordings)} > ${ran}\n`)

  void main.evaluate('desktopApi.appUpdate.check()')
  await confirm(display, 'Software Update')
  await main.getByRole('button', { name: /^Restart to update/ }).waitFor()
  chmodSync(join(folder, 'cache/vyra-voice-updater/pending/setup-1.1.0.exe'), 0o755)
  expect(existsSync(ran)).toBe(false)
  // It is asked only while nobody dictates.
  await dialogOpens(display, 'Update Ready')
  await begin(program)
  await display.activate('^Update Ready$')
  await confirm(display, 'Update Ready')
  await until('the installer', () => existsSync(ran) && readFileSync(ran, 'utf8'))
  expect(readFileSync(ran, 'utf8')).toMatch(/^[\w-]+\.wav\n$/)
})
