import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { Document, Packer, Paragraph } from 'docx'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-knowledge-'))
let models: ModelServer
let program: Program

beforeAll(async () => {
  models = await startModelServer()
  models.planAlways('/api/generate', { reply: 'On Friday.' })
  models.planAlways('/api/chat', { reply: 'On Friday.' })
  program = await startProgram({ settings: { language: 'en', onboardingCompleted: true, ollamaServerUrl: models.url } })
  await program.main.locator('nav').getByRole('button', { name: 'Knowledge' }).click()
})
afterAll(async () => {
  await program?.stop()
  await models?.close()
  removeFolder(folder)
})

async function addFile(name: string, content: string | Buffer): Promise<void> {
  const { main, display } = program
  writeFileSync(join(folder, name), content)
  const focused = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '')
  await main.bringToFront()
  // The dialog before may still be closing.
  await until('the main window', async () => (await focused()) === 'Vyra Zared')
  const active = () => display.run('xdotool', 'getactivewindow').catch(() => own)
  const own = await display.run('xdotool', 'getactivewindow')
  await main.getByRole('button', { name: 'Add Document' }).first().click()
  // It has no title.
  await until('the file dialog', async () => (await active()) !== own)
  await display.press('ctrl+l', 'ctrl+a')
  await display.type(join(folder, name))
  // It completes what is typed, and takes no answer until then.
  await pause(1000)
  await display.press('Return')
}

test('documents of the user answer a question, with the passage that says so', async () => {
  const { main } = program
  const letter = (text: string) =>
    Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph(text), new Paragraph('Kind regards')] }] }))
  await addFile('rent.md', '# 월세\n매달 다섯째 날까지 집주인의 계좌로 월세를 보냅니다.')
  await main.getByText('MD · 1 chunk · Indexed').waitFor()
  await addFile('plumber.docx', await letter('The plumber comes on Friday to mend the kitchen tap.'))
  await main.getByText('DOCX · 1 chunk · Indexed').waitFor()
  await addFile('fake.docx', Buffer.alloc(100_000))
  await main.getByText('No readable text was found in this file.').waitFor()

  const field = main.getByRole('textbox', { name: 'Ask your documents' })
  await field.fill('When does the plumber come?')
  await field.press('Enter')
  await main.getByText('On Friday.').waitFor()
  const sources = main.locator('ol > li')
  expect(await sources.first().textContent()).toMatch(/^plumber\.docx\d+% match.*kitchen tap/)

  await main.getByRole('button', { name: 'Delete plumber.docx' }).click()
  await main.getByText("Deleted document 'plumber.docx'.").waitFor()
  await until('the deletion', () => program.output().includes('RAG document removed'))
  await field.fill('월세는 언제 보내나요?')
  await field.press('Enter')
  await until('the other source', async () => (await sources.allTextContents()).join().startsWith('rent.md'))
})

test('what all documents wait for is said once', async () => {
  const page = program.main.getByRole('main')
  for (const path of ['/api/version', '/api/tags']) models.planAlways(path, { status: 503 })
  await addFile('late.txt', 'The gardener comes on Monday to cut the hedge.')
  await page.getByText('TXT · 1 chunk · Not indexed').waitFor()
  await page.getByRole('button', { name: 'How to turn on' }).waitFor()
  expect(await page.getByText("Documents are searched with the local AI, which isn't running.").count()).toBe(1)
})
