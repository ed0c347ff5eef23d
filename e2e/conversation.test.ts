import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '../outside/cloud/backend.ts'
import { makeCertificate } from '../outside/cloud/certificate.ts'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import { signIn } from './support/account.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH, writeProgram } from './support/stand-ins.ts'
import { startVoiceService, type VoiceService } from './support/voice-service.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-conversation-'))
const inFolder = (name: string) => join(folder, name)
const engine = (script: EngineScript) => writeScript(inFolder('engine.json'), script)
const contentOf = (name: string) => (existsSync(inFolder(name)) ? readFileSync(inFolder(name), 'utf8') : '')
const spoken = () => contentOf('spoken')
/** The voice goes on speaking while this file exists. */
const breath = inFolder('breath')

let models: ModelServer
let cloud: Backend
let started: Dictation
let service: VoiceService | undefined
let main: Page

beforeAll(async () => {
  // Machines that run tests have no loudspeaker.
  writeProgram(
    inFolder('espeak-ng'),
    `cat > ${inFolder('text')}
cat ${inFolder('text')} >> ${inFolder('spoken')}; echo >> ${inFolder('spoken')}
while [ -e ${breath} ]; do sleep 0.05; done`,
  )
  engine({ text: 'How high is the tower?' })
  writeProgram(inFolder('xdg-open'), `printf %s "$1" > ${inFolder('opened')}`)
  const certificate = makeCertificate()
  writeFileSync(inFolder('certificate'), certificate.cert)
  ;[models, cloud] = await Promise.all([startModelServer(), startBackend({ certificate })])
  started = await startDictation(SPEECH, {
    settings: { sttModelId: 'tiny', soundEnabled: false, ollamaServerUrl: models.url, theme: 'light' },
    environment: {
      SUPABASE_URL: cloud.url,
      SUPABASE_ANON_KEY: 'key',
      NODE_EXTRA_CA_CERTS: inFolder('certificate'),
      SPEECH_ENGINE_SCRIPT: inFolder('engine.json'),
      PATH: [folder, process.env.PATH].join(delimiter),
    },
  })
  main = started.program.main
})
afterAll(async () => {
  await started?.stop()
  await service?.stop()
  await models?.close()
  await cloud?.stop()
  removeFolder(folder)
})

const button = (name: string) => main.getByRole('button', { name, exact: true })
const inPage = (name: string) => main.getByRole('main').getByRole('button', { name, exact: true })
/** Waits until a second of speech has been recorded. */
const isRecorded = () => main.getByText(/^\d:(?!00)\d\d$/).waitFor()
async function dictate(text: string) {
  engine({ text })
  await started.window.clear()
  await started.window.focus()
  const before = started.program.output().length
  await started.display.run('xdotool', 'keydown', 'Alt_R')
  await until('the recording', () => started.program.output().slice(before).includes('Audio capture started'))
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await started.display.run('xdotool', 'keyup', 'Alt_R')
  await until('the dictated text', async () => (await started.window.text()) === text)
}

test('a spoken question gets a spoken answer, and the next turn begins by itself', async () => {
  models.plan('/api/chat', { reply: 'It is three metres high. Not much!' })
  await button('AI chat').click()
  await button('Start conversation').click()
  await isRecorded()
  writeFileSync(breath, '')
  await button('Stop talking and send').click()
  await main.getByText('It is three metres high. Not much!').waitFor()
  await button('Stop the voice').waitFor()
  await until('the voice', spoken)
  expect(await main.getByText('How high is the tower?').count()).toBe(1)
  expect(spoken()).toBe('It is three metres high.\n')
  rmSync(breath)
  await button('Stop talking and send').waitFor()
  expect(spoken()).toBe('It is three metres high.\nNot much!\n')
})

test('whatever is interrupted leaves no open microphone and no voice, and dictation works', async () => {
  const { logged } = started
  writeFileSync(breath, '')
  await isRecorded()
  await button('Stop talking and send').click()
  await until('the voice', () => spoken().includes('tower'))
  await button('Stop the voice').click()
  await isRecorded()
  await button('Home').click()
  // The sidebar ends it from every page.
  await button('End').click()
  await button('AI chat').click()
  await logged(/Audio capture stopped[\s\S]*Audio capture stopped/)
  await button('Start conversation').click()
  await inPage('End').click()
  await logged(/Audio capture started[\s\S]*Audio capture stopped/)

  await main.getByRole('textbox').fill('Typed')
  await main.getByRole('textbox').press('Enter')
  await until('the voice', () => spoken().includes('Typed'))
  await button('End').click()
  await button('Start conversation').waitFor()
  rmSync(breath)
  await dictate('Dictated after the talk.')
})

test('the newest words of a long reply are in sight while it still comes, and stay when it is cancelled', async () => {
  models.plan('/api/chat', {
    reply: Array.from({ length: 300 }, (_, line) => `Line ${line}`).join('\n'),
    heldFrom: 200,
    after: new Promise(() => {}),
  })
  await main.getByRole('textbox').fill('Tell me everything')
  await main.getByRole('textbox').press('Enter')
  const log = main.getByRole('log')
  await until('the newest words', () => log.evaluate((it) => it.scrollTop > 0 && it.textContent?.endsWith('▋')))
  await button('Cancel response').click()
  await button('Start conversation').waitFor()
  expect(await log.textContent()).toMatch(/Line \d+$/)
})

/** The machine has no microphone for pages; this one hums, and tells whether it is open. */
function hum() {
  navigator.mediaDevices.getUserMedia = async () => {
    const context = new AudioContext()
    const tone = context.createOscillator()
    const destination = context.createMediaStreamDestination()
    tone.connect(destination)
    tone.start()
    Object.assign(globalThis, { microphone: destination.stream.getTracks()[0] })
    return destination.stream
  }
}
const pageMicrophone = () => main.evaluate('microphone.readyState')

test('a realtime conversation runs in the page, and the local one takes over where it fails', async () => {
  const connected = startVoiceService(main)
  await signIn(started.program, cloud, inFolder('opened'))
  service = await connected
  await main.evaluate(hum)
  await main.evaluate('desktopApi.config.set({ key: "conversationBackend", value: "realtime" })')
  await button('Home').click()
  await button('AI chat').click()
  await main.getByText('Realtime mode').waitFor()
  await main.getByRole('textbox').fill('Hello')
  await main.getByRole('textbox').press('Enter')
  await main.getByText('Listening').waitFor()
  expect(service.calls).toEqual([{ authorization: 'Bearer short-lived', model: 'voice/small one' }])
  const { events, say, hears } = service
  await until('the events', async () => (await events()).length === 3)
  expect(await events()).toEqual(['session.update', 'conversation.item.create', 'response.create'])
  await until('the microphone', hears)
  await say({ type: 'response.created' }, { type: 'response.output_audio_transcript.delta', delta: 'Good day' })
  await main.getByText('Good day▋').waitFor()
  await say({ type: 'response.done' })
  await main.getByText('Good day', { exact: true }).waitFor()

  await service.hangUp()
  await button('Start conversation').waitFor()
  expect(await pageMicrophone()).toBe('ended')

  service.refusal = 401
  await main.getByRole('textbox').fill('Still there?')
  await main.getByRole('textbox').press('Enter')
  await main.getByText(/Live connection failed/).waitFor()
  expect(await pageMicrophone()).toBe('ended')
  await until('the voice', () => spoken().includes('Still there?'))
  await button('Start conversation').waitFor()
})
