import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { until } from './support/display.ts'
import { writeMeetings } from './support/meetings.ts'
import { type Program, startProgram } from './support/program.ts'
import { openRecords } from './support/records.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'
import { saveAs } from './support/system-dialog.ts'

const MINUTES = '## Result\n\nThe budget grows [00:00].\n\n- [ ] Tell support\n'

const folder = mkdtempSync(join(tmpdir(), 'vyra-meeting-screens-'))
const dataFolder = join(folder, 'data')
const scriptFile = join(folder, 'engine.json')

let models: ModelServer
let program: Program
let main: Page
const start = async () => {
  program = await startProgram({
    dataFolder,
    settings: { language: 'en', onboardingCompleted: true, ollamaServerUrl: models.url },
    environment: { MICROPHONE_WAV: SPEECH, SPEECH_ENGINE_SCRIPT: scriptFile, MICROPHONE_SPEED: '8' },
  })
  main = program.main
  await main.locator('nav').getByRole('button', { name: 'Meeting', exact: true }).click()
}
beforeAll(async () => {
  pretendSpeechModel(dataFolder)
  writeFileSync(scriptFile, JSON.stringify({ text: 'The budget shrinks' }))
  models = await startModelServer()
  await start()
})
afterAll(async () => {
  await program?.stop()
  await models?.close()
  removeFolder(folder)
})

const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true })
const tab = (name: string) => main.getByRole('tab', { name })
const goTo = (page: string) => main.locator('nav').getByRole('button', { name: page, exact: true }).click()

test('a meeting from its first word to its deletion', async () => {
  await button('New Meeting').click()
  await button('The budget shrinks').first().click()
  await main.keyboard.press('Control+a')
  await main.keyboard.type('The budget grows')
  await main.keyboard.press('Enter')
  await button('#decision').click()
  await main.keyboard.type('more money')
  await main.keyboard.press('Enter')
  await main.getByText('#decision more money').waitFor()
  await main.keyboard.type('half a note')
  await goTo('Home')
  await goTo('Meeting')
  await button('The budget grows').waitFor()
  expect(await main.getByRole('textbox', { name: 'Meeting notes' }).inputValue()).toBe('half a note')
  await button('Stop Recording').click()

  // Whoever looks elsewhere meanwhile finds the summary too.
  models.planAlways('/api/generate', { reply: MINUTES, firstTokenDelayMs: 4000 })
  await button('Create summary').click()
  await goTo('Home')
  await goTo('Meeting')
  await main.getByRole('button', { name: /^Untitled Meeting/ }).click()
  await main.getByText('Creating summary…').waitFor()
  await main.getByRole('checkbox', { name: 'Tell support' }).check()
  await button('[00:00]').click()
  const line = main.locator('[data-highlighted]', { hasText: 'The budget grows' })
  await line.waitFor()
  await main.evaluate(() => {
    const { play } = HTMLMediaElement.prototype
    HTMLMediaElement.prototype.play = async function () {
      await play.call(this)
      document.title = `Playing ${this.duration > 0}`
    }
  })
  await line.getByRole('button', { name: '[00:0' }).click()
  await until('the sound of the line', async () => (await main.title()) === 'Playing true')
  await main.getByText('half a note').waitFor()

  models.planAlways('/api/chat', { reply: '<think>Hm.</think>**More** money [00:00].' })
  await button('Ask').click()
  await main.keyboard.type('What was decided?')
  await main.keyboard.press('Enter')
  await main.getByText('More money [00:00].', { exact: true }).waitFor()
  await button('Close questions').click()

  await tab('Documents').click()
  await button('Edit').click()
  await main.getByRole('textbox', { name: 'Edit' }).fill('# Changed at once')
  const file = join(folder, 'minutes.md')
  await main.getByRole('toolbar').getByRole('button', { name: 'Export' }).click()
  await main.getByRole('menuitem', { name: 'Markdown' }).click()
  await saveAs(program.display, 'Export document', file)
  await main.getByText(`Saved: ${file}`).waitFor()
  expect(readFileSync(file, 'utf8')).toBe('# Changed at once')

  await main.getByRole('toolbar').getByRole('button', { name: 'Delete' }).click()
  await main.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await main.getByText('No meetings yet').waitFor()
})

test('a recording goes on, and says so, while speech recognition fails', async () => {
  writeFileSync(
    scriptFile,
    JSON.stringify({ faults: [{ path: '/transcribe', kind: 'refuse', status: 400, stays: true }] }),
  )
  await button('New Meeting').click()
  await main.getByRole('alert').filter({ hasText: "Speech recognition isn't answering" }).waitFor()
  expect(await main.getByRole('dialog').count()).toBe(0)
  await button('Stop Recording').click()
  await main.getByText('Not written down yet').waitFor()
  await goTo('Meeting')
  await main.getByRole('list', { name: 'Meeting' }).waitFor()
})

test('a polished transcript reaches whoever has left the meeting meanwhile, and the original stays beside it', async () => {
  writeMeetings(dataFolder, [{ title: 'Support', transcript: '[00:01] so um we we need the more money' }])
  const open = async () => {
    await goTo('Home')
    await goTo('Meeting')
    await main.getByRole('list', { name: 'Meeting' }).getByRole('button', { name: 'Support' }).click()
    await tab('Transcript').click()
  }
  await open()
  models.planAlways('/api/generate', { reply: '[00:01] So, we need more money.', firstTokenDelayMs: 4000 })
  await button('AI Polish').click()
  await open()
  await button('AI is polishing transcript...').waitFor()
  await button('So, we need more money.').waitFor()
  await main.getByRole('switch').click()
  await main.getByText('so um we we need the more money').waitFor()
})

test('who looks at the original sees the speakers that were told apart', async () => {
  writeMeetings(dataFolder, [{ title: 'Voices', transcript: '[00:01] Hello\n[00:04] Hi' }])
  await goTo('Home')
  await goTo('Meeting')
  await main.getByRole('list', { name: 'Meeting' }).getByRole('button', { name: 'Voices' }).click()
  await tab('Transcript').click()
  models.planAlways('/api/generate', { reply: '[00:01] [Speaker 1] Hello\n[00:04] [Speaker 2] Hi' })
  const second = button('Speaker 2').first()
  await button('Diarize').click()
  await second.waitFor()
  await main.getByRole('switch').click()
  await second.waitFor({ state: 'detached' })
  await button('Diarize').click()
  await second.waitFor()
})

test('a search leads to the line that it found', async () => {
  const transcript = '[00:01] Good morning\n[01:40] The fair in Busan is in May\n[02:10] Goodbye'
  writeMeetings(dataFolder, [{ title: 'Plans', transcript }])
  await main.keyboard.press('Control+k')
  await main.getByRole('searchbox').fill('busan')
  await main.getByRole('button', { name: /Plans/ }).click()
  await main.locator('[data-highlighted]', { hasText: 'The fair in Busan' }).waitFor()
})

test('typed text outlives a failed save and a quit', async () => {
  const [title, content] = ['Budget', '# Old']
  writeMeetings(dataFolder, [{ title, transcript: '[00:01] Old line', documents: [{ title, content }] }])
  const database = openRecords(dataFolder)
  const open = async () => {
    await goTo('Home')
    await goTo('Meeting')
    await main.getByRole('list', { name: 'Meeting' }).getByRole('button', { name: title }).click()
  }
  await open()
  database.exec('ALTER TABLE meeting_documents RENAME TO taken_away')
  await tab('Documents').click()
  await button('Edit').click()
  await main.getByRole('textbox', { name: 'Edit' }).fill('# Never saved')
  await main.getByRole('alert').waitFor()
  await tab('Transcript').click()
  await button('Old line').click()
  await main.keyboard.type(' and more')
  await program.stop()
  // No earlier form of a text is left to be read there.
  expect(statSync(join(dataFolder, 'users/_local/vyra.db-wal')).size).toBe(0)
  database.exec('ALTER TABLE taken_away RENAME TO meeting_documents')

  await start()
  await open()
  await main.getByRole('heading', { name: 'Never saved' }).waitFor()
  await tab('Transcript').click()
  await button('Old line and more').waitFor()
  const stored = () => database.prepare('SELECT content FROM meeting_documents WHERE title = ?').pluck().get(title)
  await until('the save', () => stored() === '# Never saved')
  database.close()
})
