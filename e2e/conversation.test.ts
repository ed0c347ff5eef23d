import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'

const SPEECH = '/usr/share/pocketsphinx/test/data/librivox/sense_and_sensibility_01_austen_64kb-0930.wav'
/** Set it to a folder to look at the pictures that this takes. */
const pictures = process.env.PICTURES

const folder = mkdtempSync(join(tmpdir(), 'vyra-conversation-'))
const inFolder = (name: string) => join(folder, name)
const engine = (script: EngineScript) => writeScript(inFolder('engine.json'), script)
const spoken = () => (existsSync(inFolder('spoken')) ? readFileSync(inFolder('spoken'), 'utf8') : '')
/** The voice goes on speaking while this file exists. */
const breath = inFolder('breath')

let models: ModelServer
let started: Dictation
let main: Page

beforeAll(async () => {
  if (pictures) mkdirSync(pictures, { recursive: true })
  // Machines that run tests have no loudspeaker.
  writeFileSync(
    inFolder('espeak-ng'),
    `#!/bin/sh
cat > ${inFolder('text')}
cat ${inFolder('text')} >> ${inFolder('spoken')}; echo >> ${inFolder('spoken')}
while [ -e ${breath} ]; do sleep 0.05; done
`,
  )
  chmodSync(inFolder('espeak-ng'), 0o755)
  engine({ text: 'How high is the tower?' })
  models = await startModelServer()
  started = await startDictation(SPEECH, {
    settings: { sttModelId: 'tiny', soundEnabled: false, ollamaServerUrl: models.url, theme: 'light' },
    environment: {
      SPEECH_ENGINE_SCRIPT: inFolder('engine.json'),
      PATH: [folder, process.env.PATH].join(delimiter),
    },
  })
  main = started.program.main
  main.setDefaultTimeout(10_000)
})
afterEach(({ task }) => {
  if (task.result?.state === 'fail') console.log(started.program.output().split('\n').slice(-40).join('\n'))
})
afterAll(async () => {
  await started?.stop()
  await models?.close()
  rmSync(folder, { recursive: true, force: true })
})

const button = (name: string) => main.getByRole('button', { name, exact: true })
const recordingFor = (seconds: number) => main.getByText(`0:0${seconds}`, { exact: true }).waitFor()
const picture = async (name: string) => {
  if (pictures) await main.screenshot({ path: join(pictures, `${name}.png`) })
}
async function dictate(text: string) {
  engine({ text })
  await started.window.clear()
  await started.window.focus()
  await started.display.run('xdotool', 'keydown', 'Alt_R')
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await started.display.run('xdotool', 'keyup', 'Alt_R')
  await until('the dictated text', async () => (await started.window.text()) === text)
}

test('a spoken question gets a spoken answer, and the next turn begins by itself', async () => {
  models.plan('/api/chat', { reply: 'It is three metres high. Not much!' })
  await button('AI chat').click()
  await picture('empty')
  await button('Start conversation').click()
  await recordingFor(1)
  await picture('listening')
  writeFileSync(breath, '')
  await button('Stop talking and send').click()
  await main.getByText('It is three metres high. Not much!').waitFor()
  await button('Cancel response').waitFor()
  await until('the voice', spoken)
  await picture('speaking')
  expect(await main.getByText('How high is the tower?').count()).toBe(1)
  expect(spoken()).toBe('It is three metres high.\n')
  rmSync(breath)
  await button('Stop talking and send').waitFor()
  expect(spoken()).toBe('It is three metres high.\nNot much!\n')
})

test('whatever is interrupted leaves no open microphone and no voice, and dictation works', async () => {
  const { logged } = started
  writeFileSync(breath, '')
  await recordingFor(1)
  await button('Stop talking and send').click()
  await until('the voice', () => spoken().includes('tower'))
  await button('Cancel response').click()
  await recordingFor(1)
  await button('End').click()
  await logged(/Audio capture stopped[\s\S]*Audio capture stopped/)
  await button('Start conversation').click()
  await button('End').click()
  await logged(/Audio capture started[\s\S]*Audio capture stopped/)
  await picture('ended')

  await main.getByRole('textbox').fill('Typed')
  await main.getByRole('textbox').press('Enter')
  await until('the voice', () => spoken().includes('Typed'))
  await button('End').click()
  await button('Start conversation').waitFor()
  rmSync(breath)
  await dictate('Dictated after the talk.')
})
