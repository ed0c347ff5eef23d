import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '../outside/cloud/backend.ts'
import { makeCertificate } from '../outside/cloud/certificate.ts'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type ReleaseFeed, startReleaseFeed } from '../outside/release-feed/feed.ts'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import type { MeetingLiveSession } from '../src/shared/meetings/meetings.ts'
import { type AccessibleDesktop, openAccessibleDesktop } from './support/accessible-desktop.ts'
import { signIn } from './support/account.ts'
import { DICTATION_KEY, DICTATION_KEY_CODE, followDictations } from './support/dictation.ts'
import { type Display, openDisplay, until } from './support/display.ts'
import { pressTwice } from './support/double-press.ts'
import { installUpdatingProgram } from './support/installed.ts'
import { ask, type Program, pageAfterCrash, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH, writeProgram } from './support/stand-ins.ts'
import { isSuggested } from './support/suggestion.ts'
import type { TextWindow } from './support/text-window.ts'

const CAPTION_KEYS = `ctrl+shift+${DICTATION_KEY}`

const folder = mkdtempSync(join(tmpdir(), 'vyra-day-'))
const inFolder = (name: string) => join(folder, name)
const dataFolder = inFolder('data')
const contentOf = (name: string) => (existsSync(inFolder(name)) ? readFileSync(inFolder(name), 'utf8') : '')
const engine = (script: EngineScript) => writeScript(inFolder('engine.json'), script)
const standIn = (name: string, script: string) => writeProgram(inFolder(name), script)
/** The voice goes on speaking while this file exists. */
const breath = inFolder('breath')

let cloud: Backend
let models: ModelServer
let feed: ReleaseFeed
let display: Display
let desktop: AccessibleDesktop
let letter: TextWindow
let program: Program
let main: Page

beforeAll(async () => {
  // Somebody who pauses between the sentences.
  execFileSync('sox', [SPEECH, inFolder('speech.wav'), 'pad', '0', '2', 'repeat', '40'])
  standIn('xdg-open', `printf %s "$1" > ${inFolder('opened')}`)
  standIn('espeak-ng', `cat >> ${inFolder('spoken')}; while [ -e ${breath} ]; do sleep 0.05; done`)
  const certificate = makeCertificate()
  writeFileSync(inFolder('certificate'), certificate.cert)
  pretendSpeechModel(dataFolder, 'tiny')
  engine({ text: 'We start on Monday.' })
  ;[cloud, models, feed, display] = await Promise.all([
    startBackend({ certificate }),
    startModelServer(),
    startReleaseFeed(),
    openDisplay(),
  ])
  models.planAlways('/api/generate', {
    reply({ text }) {
      if (!text.includes('<|turn>model')) return '없음'
      // A suggestion for words that are still being typed would soon go again.
      return text.includes('Thank you') ? ' for your kind answer.' : ''
    },
  })
  models.planAlways('/api/chat', { reply: 'It is three metres high.' })
  desktop = await openAccessibleDesktop(display)
  const installed = installUpdatingProgram(folder, { updateFeed: feed.url, updateSigningKey: feed.publicKeyPem })
  program = await startProgram({
    program: installed,
    args: ['--autostart'],
    dataFolder,
    display,
    environment: {
      ...desktop.environment,
      SUPABASE_URL: cloud.url,
      SUPABASE_ANON_KEY: 'key',
      NODE_EXTRA_CA_CERTS: inFolder('certificate'),
      LOCALAPPDATA: inFolder('cache'),
      MICROPHONE_WAV: inFolder('speech.wav'),
      MICROPHONE_SPEED: '2',
      SPEECH_ENGINE_SCRIPT: inFolder('engine.json'),
      PATH: [folder, process.env.PATH].join(delimiter),
    },
    settings: {
      language: 'en',
      onboardingCompleted: true,
      defaultLLMAction: 'none',
      sttModelId: 'tiny',
      soundEnabled: false,
      inputTelemetryEnabled: true,
      suggestionEnabled: true,
      typoAutoCorrectUseModel: false,
      ollamaServerUrl: models.url,
    },
  })
  main = program.main
  // Chromium looks only at its start whether somebody reads fields.
  await until('the speech engine', () => program.output().includes('SidecarState: starting -> healthy'))
  letter = await desktop.openTextWindow()
})
afterAll(async () => {
  await program?.stop()
  await letter?.close()
  await desktop?.stop()
  await display?.stop()
  await models?.close()
  await cloud?.stop()
  feed?.stop()
  removeFolder(folder)
})

const button = (name: string) => main.getByRole('button', { name, exact: true })
const goTo = (page: string) => main.locator('nav').getByRole('button', { name: page, exact: true }).click()

/** Of the program's own processes, those with this in their command. */
function processes(command = ''): number[] {
  const read = (pid: number, file: string) => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, 'utf8')
    } catch {
      return ''
    }
  }
  return readdirSync('/proc')
    .map(Number)
    .filter(
      (pid) => pid && read(pid, 'environ').includes(inFolder('engine.json')) && read(pid, 'cmdline').includes(command),
    )
}
const microphones = () => processes('outside/recorder').length
const microphoneIsClosed = () => until('the microphone to close', () => microphones() === 0)
/** A busy machine's microphone begins late. */
async function speakOnceHeard(begin: () => unknown): Promise<void> {
  const { logged } = followDictations(program)
  await begin()
  await logged(/The recording begins/)
  await pause(1000)
}
/** As a line that stays: what is only heard so far is recognised once more. */
async function isHeard(text: string): Promise<void> {
  const lines = async () => (await ask<MeetingLiveSession>({ main }, 'meetingMode.getLiveSession')).segments
  await until(`the line "${text}"`, async () => (await lines()).some((line) => line.text === text))
  await main.getByText(text, { exact: true }).first().waitFor()
}
const hasSynced = (text: string) =>
  until(`"${text}" in the cloud`, async () => (await stored()).some((row) => row.includes(text)))

/** What the cloud holds, of everybody. */
async function stored(): Promise<string[]> {
  const rows = await cloud.database.query<{ row: string }>(`
    select email || ' ' || mode || ' ' || status || ': ' || original_text as row
      from history join auth.users on users.id = user_id
    union all
    select email || ' meeting ' || status || ': ' || coalesce(raw_transcript, '')
      from meetings join auth.users on users.id = user_id`)
  return rows.map(({ row }) => row)
}

test('a day with everything at once', async () => {
  await signIn({ ...program, main }, cloud, inFolder('opened'))
  await until('the account', () => program.output().includes('Initial sync done'))

  // A dictation that is still going when the meeting begins.
  await goTo('Meeting')
  await letter.focus()
  await speakOnceHeard(() => pressTwice(display.name, DICTATION_KEY_CODE))
  await button('New Meeting').click()
  await isHeard('We start on Monday.')
  expect(microphones()).toBe(1)
  engine({ text: 'Sent from the meeting.' })
  await letter.focus()
  await display.press(DICTATION_KEY)
  await until('the dictated text', async () => (await letter.text()) === 'Sent from the meeting.')
  await button('Stop Recording').click()
  await microphoneIsClosed()

  engine({ text: 'Over the letter.' })
  await letter.focus()
  // Chromium may need a question or two before it tells what its fields hold.
  await until('a field that can be read', async () => {
    await display.press('space')
    await pause(600)
    return /edit=true .* app=Chromium/.test(program.output())
  })
  await letter.clear()
  await display.press(CAPTION_KEYS)
  const captions = await program.popup('caption-overlay')
  await until('the caption', async () => (await captions.textContent('#lines'))?.includes('Over the letter.'))
  await display.type('Thank you')
  await isSuggested(program, 'for your kind answer.')
  await display.press('ctrl+alt+Return')
  await until('the suggestion', async () => (await letter.text()) === 'Thank you for your kind answer.')
  await display.press(CAPTION_KEYS)
  await microphoneIsClosed()

  writeFileSync(breath, '')
  await goTo('AI chat')
  await main.getByRole('textbox').fill('How high is the tower?')
  await main.getByRole('textbox').press('Enter')
  await until('the voice', () => contentOf('spoken'))
  await letter.focus()
  await display.press('ctrl+alt+o')
  const screen = await program.popup('screen-ocr')
  await until('the text', async () => (await screen.textContent('#status'))?.includes(' words'))
  await display.press('ctrl+a', 'ctrl+c')
  await until('the copied text', async () => (await display.copied()).includes('Thank you for your kind answer.'))
  rmSync(breath)
  // After a typed question nobody is listened to.
  await microphoneIsClosed()
})

test('a meeting outlives what dies around it, and stays with its account', async () => {
  engine({ text: 'Before the crash.' })
  await goTo('Meeting')
  await button('New Meeting').click()
  await isHeard('Before the crash.')
  engine({ text: 'After the crash.' })
  for (const pid of processes('speech-engine/development.ts')) process.kill(pid, 'SIGKILL')
  await models.close()
  const session = await main.context().newCDPSession(main)
  session.send('Page.crash').catch(() => {})
  await until('the crash', () => program.output().includes('Main window renderer process gone'))
  main = await pageAfterCrash(program, 'renderer/index.html')
  await goTo('Meeting')
  await isHeard('After the crash.')

  engine({ text: 'After the nap.' })
  const asleep = processes()
  for (const pid of asleep) process.kill(pid, 'SIGSTOP')
  await pause(2000)
  for (const pid of asleep) process.kill(pid, 'SIGCONT')
  await isHeard('After the nap.')
  expect(microphones()).toBe(1)

  await main.evaluate('desktopApi.cloudSync.signOut()')
  await microphoneIsClosed()
  cloud.accounts.browserUser = 'bob@example.com'
  await signIn({ ...program, main }, cloud, inFolder('opened'))
  await until('the second account', () => program.output().split('Initial sync done').length === 3)
  engine({ text: 'From Bob.' })
  await letter.clear()
  await letter.focus()
  await speakOnceHeard(() => display.run('xdotool', 'keydown', DICTATION_KEY))
  await display.run('xdotool', 'keyup', DICTATION_KEY)
  await until('the dictated text', async () => (await letter.text()) === 'From Bob.')
  await hasSynced('From Bob.')
  await main.evaluate('desktopApi.cloudSync.signOut()')
  cloud.accounts.browserUser = 'ann@example.com'
  // What no caption had yet is written now, from the meeting's sound.
  engine({ text: 'After the nap.' })
  await signIn({ ...program, main }, cloud, inFolder('opened'))
  await hasSynced('After the nap.')

  const rows = await stored()
  expect(rows).toHaveLength(5)
  // Before their first line may be what was said while the captions began, which the scripted engine makes something else of.
  expect(rows).toEqual(
    expect.arrayContaining([
      expect.stringMatching(/^ann@example.com caption completed: Over the letter\./),
      'ann@example.com dictation completed: Sent from the meeting.',
      expect.stringMatching(/^ann@example.com meeting completed: .*We start on Monday\./s),
      expect.stringMatching(
        /^ann@example.com meeting completed: .*Before the crash\..* After the crash\..* After the nap\.$/s,
      ),
      'bob@example.com dictation completed: From Bob.',
    ]),
  )
})

test('a quit while an update is offered and captions run leaves nothing behind', async () => {
  feed.release('1.1.0', '#!/bin/sh\n')
  void main.evaluate('desktopApi.appUpdate.check()').catch(() => {})
  const focused = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '')
  await until('the offer', async () => (await focused()) === 'Software Update')
  engine({ text: 'The last words.' })
  await letter.focus()
  await display.press(CAPTION_KEYS)
  await until('the microphone', microphones)
  await until('the caption', async () =>
    (await (await program.popup('caption-overlay')).textContent('#lines'))?.includes('The last words.'),
  )
  expect(await program.stop()).toBe(0)
  // What was copied last can still be pasted.
  await until('the last process to go', () => processes().length === processes('xclip').length)
  const windows = () =>
    display.run('xdotool', 'search', '--onlyvisible', '--name', '.', 'getwindowname').catch(() => '')
  await until('its windows to go', async () => (await windows()) === 'Letter')
  const records = new Database(
    join(dataFolder, 'users', (await cloud.accounts.person('ann@example.com')).id, 'vyra.db'),
  )
  const captions = records.prepare("select original_text from history where mode = 'caption'").pluck().all()
  records.close()
  expect(captions).toEqual([expect.stringContaining('Over the letter.'), expect.stringContaining('The last words.')])
})
