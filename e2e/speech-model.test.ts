import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, test } from 'vitest'
import { startModelHome } from '../speech-engine/model-home.ts'
import { startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'

test('Korean and English are understood at once, and one click brings a better model that hears the next words', async () => {
  const home = await startModelHome()
  const models = mkdtempSync(join(tmpdir(), 'vyra-models-'))
  const microphone = join(models, 'microphone.wav')
  copyFileSync(SPEECH, microphone)
  const dictation = await startDictation(microphone, {
    models,
    settings: { onboardingCompleted: false, sttModelId: 'small' },
    environment: { SPEECH_MODELS_URL: home.address, MICROPHONE_SPEED: '3' },
  })
  onTestFinished(async () => {
    await dictation.stop()
    home.stop()
    removeFolder(models)
  })
  const { program, window, logged } = dictation
  await program.main.getByRole('button', { name: 'Set up later' }).click()
  await window.focus()
  await dictation.speak()
  await logged(/Recognised by Whisper built-in/)
  await until('the English words', async () => /in front of the museum/.test(await window.text()))

  await program.main.evaluate(`desktopApi.config.set({ key: 'language', value: 'ko' })`)
  execFileSync('sox', [join(import.meta.dirname, 'recordings/ko-report.flac'), '-b', '16', microphone])
  await window.clear()
  await window.focus()
  await dictation.speak()
  await until('the Korean words', async () => /금요일까지/.test(await window.text()))
  await program.main.evaluate(`desktopApi.config.set({ key: 'language', value: 'en' })`)

  home.mayGoOn = new Promise(() => {})
  await program.main.evaluate(`dispatchEvent(new CustomEvent('vyra:open-settings', { detail: { tab: 'stt' } }))`)
  const settings = program.main.getByRole('tabpanel')
  await settings.getByText(/^A larger speech model makes fewer mistakes/).waitFor()
  await settings.getByRole('button', { name: 'Download model' }).click()
  await settings.getByRole('button', { name: /Downloading \d+%/ }).waitFor()
  await settings.getByRole('button', { name: 'Cancel' }).click()
  home.mayGoOn = Promise.resolve()
  await settings.getByRole('button', { name: 'Download model' }).click()
  await settings.getByText(/^A larger speech model/).waitFor({ state: 'detached' })
  await window.clear()
  await window.focus()
  await dictation.speak()
  await logged(/Recognised by Whisper small/)
  await until('the words', async () => /speech/i.test(await window.text()))
})

test('a damaged model costs no words: the one that comes with the program hears them, and its user is told', async () => {
  const models = mkdtempSync(join(tmpdir(), 'vyra-models-'))
  mkdirSync(join(models, 'small'))
  writeFileSync(join(models, 'small/model.bin'), 'copied in part')
  const dictation = await startDictation(SPEECH, {
    models,
    settings: { sttModelId: 'small' },
    environment: { SPEECH_MODELS_URL: 'http://127.0.0.1:1', MICROPHONE_SPEED: '3' },
  })
  onTestFinished(async () => {
    await dictation.stop()
    removeFolder(models)
  })
  const { program, window } = dictation
  await dictation.speak()
  await until('the words', async () => /in front of the museum/.test(await window.text()))
  await program.main.getByText(/^The speech model is damaged/).waitFor()
})
