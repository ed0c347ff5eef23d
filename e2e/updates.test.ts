import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ReleaseFeed, startReleaseFeed } from '../outside/release-feed/feed.ts'
import { until } from './support/display.ts'
import { installProgram } from './support/installed.ts'
import { type Program, startProgram } from './support/program.ts'

const SPEECH = '/usr/share/pocketsphinx/test/data/librivox/sense_and_sensibility_01_austen_64kb-0930.wav'

const folder = mkdtempSync(join(tmpdir(), 'vyra-updates-'))
const dataFolder = join(folder, 'data')
const meetings = join(dataFolder, 'meeting-audio')
const ran = join(folder, 'ran')

let feed: ReleaseFeed
let program: Program

beforeAll(async () => {
  feed = await startReleaseFeed()
  mkdirSync(join(dataFolder, 'whisper-models/large-v3-turbo'), { recursive: true })
  writeFileSync(join(dataFolder, 'whisper-models/large-v3-turbo/model.bin'), 'in place')
  writeFileSync(join(folder, 'engine.json'), JSON.stringify({ text: 'Hello' }))
  program = await startProgram({
    program: installProgram(folder, { updateFeed: feed.url, updateSigningKey: feed.publicKeyPem }),
    dataFolder,
    settings: { language: 'en' },
    environment: {
      LOCALAPPDATA: join(folder, 'cache'),
      MICROPHONE_WAV: SPEECH,
      SPEECH_ENGINE_SCRIPT: join(folder, 'engine.json'),
    },
  })
})
afterAll(async () => {
  await program?.stop()
  feed?.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function answer(name: string) {
  const dialog = await until(name, async () => {
    for (const page of program.main.context().pages()) {
      if (page.url().includes('dialog.html') && (await page.getByRole('button', { name }).count()) > 0) return page
    }
    return undefined
  })
  await dialog.getByRole('button', { name }).click()
}

test('the installed program updates itself when asked to, and saves a running meeting first', async () => {
  const { main } = program
  // The installer notes which recordings it finds.
  feed.release('1.1.0', `#!/bin/sh\nls ${meetings} > ${ran}\n`)
  await main.evaluate('desktopApi.meetingMode.startRecording()')
  await until('sound', () => existsSync(meetings) && readdirSync(meetings).length > 0)

  void main.evaluate('desktopApi.appUpdate.check()')
  await answer('Download Now')
  await main.getByRole('button', { name: /^Restart to update/ }).waitFor()
  chmodSync(join(folder, 'cache/vyra-voice-updater/pending/setup-1.1.0.exe'), 0o755)
  expect(existsSync(ran)).toBe(false)
  await answer('Restart & Install Now')
  await until('the installer', () => existsSync(ran) && readFileSync(ran, 'utf8'))
  expect(readFileSync(ran, 'utf8')).toMatch(/^[\w-]+\.wav\n$/)
})
