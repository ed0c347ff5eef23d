import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { writeScript } from '../speech-engine/script.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-first-'))
const scriptFile = join(folder, 'engine.json')

let models: ModelServer
let dictation: Dictation
let main: Page
beforeAll(async () => {
  writeScript(scriptFile, { text: 'Good morning' })
  models = await startModelServer(0, [])
  dictation = await startDictation(SPEECH, {
    settings: { onboardingCompleted: false, ollamaServerUrl: models.url, onlineApiUrl: 'http://127.0.0.1:1' },
    environment: { SPEECH_ENGINE_SCRIPT: scriptFile, MICROPHONE_SPEED: '3' },
  })
  main = dictation.program.main
})
afterAll(async () => {
  await dictation?.stop()
  await models?.close()
  removeFolder(folder)
})

const button = (name: string) => main.getByRole('button', { name, exact: true })
const setting = (key: string) =>
  main.evaluate(async (key) => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    const answer = await desktopApi.config.get({ key })
    return answer.success ? answer.data : undefined
  }, key)
const focusMainWindow = () => dictation.display.activate('^Vyra Zared$')

test('the first start leads past a dead server and a failed download to a first dictation', async () => {
  await button('Start online').click()
  await main.getByLabel('Email').fill('ann@example.com')
  await main.getByLabel('Password').fill('secret')
  await button('Sign in').click()
  await main.getByText("Couldn't reach the server.").waitFor()
  await main.keyboard.press('Escape')

  // Whatever ends the window, the guide is there again.
  await main.reload()
  await button('Start locally').click()
  await main.getByText('Connected to Ollama').waitFor()
  models.plan('/api/pull', { errorAfter: 1 })
  await button('Download gemma4:e4b').click()
  await main.getByText("Download failed: The download couldn't be finished.").waitFor()
  const download = Promise.withResolvers<void>()
  models.plan('/api/pull', { after: download.promise, heldFrom: 3 })
  await button('Download gemma4:e4b').click()
  await button('Back').click()
  await button('Start locally').click()
  await main.getByText('28%').waitFor()
  download.resolve()
  await main.getByText('An AI model is already installed.').waitFor()
  expect(await button('Download gemma4:e4b').count()).toBe(0)

  await button('Finish setup').click()
  await main.getByText('Hold and speak to dictate').last().waitFor()
  await focusMainWindow()
  await dictation.speak()
  const words = main.getByRole('textbox', { name: 'Try it now' })
  await until('the dictated words', async () => (await words.inputValue()).includes('Good morning'))
  await button('Get started').click()
  expect(await setting('onboardingCompleted')).toBe(true)
})

test('a command of one’s own is made, tried, ordered, used by voice, picked and deleted', async () => {
  await main.locator('nav').getByRole('button', { name: 'Commands' }).click()
  await button('Add command').click()
  await main.getByLabel('Name').fill('Shout')
  await main.getByLabel('Prompt Template').fill('Shout: {{text}}')
  await button('Save').click()
  await main.getByRole('checkbox', { name: 'Shout' }).check()
  await main.getByText("AI polishes it with 'Shout'.").waitFor()
  await button('Try a command').click()
  await main.getByLabel('Sentence to try').fill('hello')
  await button('Run').click()
  await main.getByText('Shout: hello').waitFor()

  await main.getByRole('checkbox', { name: 'Summarize' }).check()
  await button('Move Summarize earlier').click()
  await main.getByText('1. Summarize → 2. Shout').waitFor()
  await main.getByRole('checkbox', { name: 'Summarize' }).uncheck()

  await dictation.window.focus()
  models.plan('/api/generate', { reply: 'GOOD MORNING' })
  await dictation.speak()
  await until('the polished words', async () => (await dictation.window.text()).includes('GOOD MORNING'))

  await dictation.display.press('ctrl+shift+c')
  const picker = await dictation.program.popup('command-popup')
  await picker.locator('#picker.is-shown .row', { hasText: 'Translate' }).click()
  await main.getByText("AI polishes it with 'Translate'.").waitFor()

  await main.getByRole('checkbox', { name: 'Shout' }).check()
  await button('Delete Shout').click()
  await main.getByText("Deleted command 'Shout'.").waitFor()
  await main.locator('[aria-live]').getByRole('button', { name: 'Close' }).click()
  await until('the deletion', async () => (await setting('activeInstructionId')) === 'builtin-translate')
})

test('a form is made, filled by voice and inserted', async () => {
  await button('Dictation Templates').click()
  await button('New Template').click()
  await main.getByLabel('Template Name').fill('Greeting')
  await button('Add Field').click()
  await main.getByLabel('Field Name').last().fill('field1')
  expect(await button('Save').isDisabled()).toBe(true)
  await button('Remove field 2').click()
  await main.getByLabel('Output Format').fill('<{{field1}}>')
  await button('Save').click()
  await button('Start Greeting').click()
  await main.getByText('Greeting: Field 1').waitFor()
  await dictation.window.clear()
  await dictation.window.focus()
  // The chosen command translates.
  models.planAlways('/api/generate', { reply: '좋은 아침입니다.' })
  await dictation.speak()
  await until('the filled form', async () => (await dictation.window.text()).includes('<좋은 아침입니다>'))
  await main.getByText('Last result').waitFor()
})

test('a dictation whose cloud model is missing is polished on this PC, and the window says so', async () => {
  await main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    await desktopApi.config.set({ key: 'llmBackend', value: 'online' })
    await desktopApi.config.set({ key: 'activeInstructionId', value: '' })
  })
  models.plan('/api/chat', { reply: 'Good morning!' })
  await dictation.window.clear()
  await dictation.window.focus()
  await dictation.speak()
  await main.getByText("The cloud model couldn't be used").waitFor()
  await until('the polished words', async () => (await dictation.window.text()).includes('Good morning!'))
})
