import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startModelHome } from '../speech-engine/model-home.ts'
import { startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'

test('without a model English is understood at once, and one click brings the model that hears the next words', async () => {
  const home = await startModelHome()
  const models = mkdtempSync(join(tmpdir(), 'vyra-models-'))
  const dictation = await startDictation(SPEECH, {
    models,
    settings: { onboardingCompleted: false },
    environment: { SPEECH_MODELS_URL: home.address, MICROPHONE_SPEED: '3' },
  })
  onTestFinished(async () => {
    await dictation.stop()
    home.stop()
    removeFolder(models)
  })
  const { program, window, logged } = dictation
  await program.main.getByRole('button', { name: 'Set up later' }).click()
  await program.main.getByText(/^The speech model isn't there yet/).waitFor()
  await window.focus()
  await dictation.speak()
  await logged(/Recognised by PocketSphinx/)
  await logged(/Text inserted/)
  expect(await window.text()).toMatch(/\w+ \w+/)

  home.mayGoOn = new Promise(() => {})
  const page = program.main.getByRole('main')
  await page.getByRole('button', { name: 'Download model' }).click()
  await page.getByText(/Downloading \d+%/).waitFor()

  // The settings follow a download that began elsewhere, to its end too.
  await program.main.evaluate(`dispatchEvent(new CustomEvent('vyra:open-settings', { detail: { tab: 'stt' } }))`)
  const settings = program.main.getByRole('tabpanel')
  await settings.getByRole('button', { name: /Downloading \d+%/ }).waitFor()
  await settings.getByRole('button', { name: 'Cancel' }).click()
  home.mayGoOn = Promise.resolve()
  await settings.getByRole('button', { name: 'Download model' }).click()
  await program.main.getByText('The speech model is ready.').waitFor()
  await window.clear()
  await window.focus()
  await dictation.speak()
  await logged(/Recognised by Whisper (tiny|base|small|medium)/)
  await until('the words', async () => /speech/i.test(await window.text()))
})
