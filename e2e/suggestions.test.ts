import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import type { AccessibleDesktop } from './support/accessible-desktop.ts'
import { type Display, until } from './support/display.ts'
import type { Program } from './support/program.ts'
import { isSuggested } from './support/suggestion.ts'
import { startTyping, type Typing } from './support/typing.ts'

let typing: Typing
let models: ModelServer
let display: Display
let desktop: AccessibleDesktop
let program: Program
let overlay: Page

beforeAll(async () => {
  models = await startModelServer()
  models.planAlways('/api/generate', { reply })
  typing = await startTyping({
    inputTelemetryEnabled: true,
    suggestionEnabled: true,
    // Its checks would take the answers that are meant for suggestions.
    typoAutoCorrectUseModel: false,
    ollamaServerUrl: models.url,
  })
  ;({ display, desktop, program } = typing)
})
afterAll(async () => {
  await typing?.stop()
  await models?.close()
})

/** The model finds no typos, and has nothing to add to what is planned, nor to words that are still being typed. */
let planned = { typed: '', answers: [] as string[] }
const reply = ({ text }: { text: string }) => {
  if (!text.includes('<|turn>model')) return '없음'
  return (text.includes(planned.typed) && planned.answers.shift()) || ''
}

/** Types, and waits for the suggestions that the model then makes. */
async function typeFor(text: string, ...answers: string[]): Promise<void> {
  planned = { typed: text.trim(), answers: [...answers] }
  await display.type(text)
  overlay = await program.popup('suggestion-overlay')
  await isSuggested(program, answers.at(-1)?.trim() ?? '')
}
const active = () => overlay.locator('.visible .active .text').textContent()
async function isInserted(work: () => Promise<unknown>): Promise<void> {
  const before = program.output().length
  await work()
  await until('the insertion', () => /제안 수락: /.test(program.output().slice(before)))
}

test('a pause brings suggestions, and keys put them in without touching anything else', async () => {
  await desktop.openEditor()
  await display.type('mine')
  await display.press('ctrl+a', 'ctrl+x')
  await until('the model', () => program.output().includes('워밍업 완료'))

  await typeFor('Please send the report', ' to the whole team.', ' by email, if you can.')
  await display.press('ctrl+alt+Down')
  await until('the next one', async () => (await active()) === 'by email, if you can.')
  await isInserted(() => display.press('ctrl+alt+space'))
  await until('the rest', async () => (await active()) === 'email, if you can.')
  await isInserted(() => display.press('ctrl+alt+Return'))

  await typeFor(' Then we', ' can start at once.')
  planned = { typed: 'start at once.', answers: [' Everybody is here.'] }
  await isInserted(() => overlay.locator('.active').dispatchEvent('pointerdown', { button: 0 }))
  await until('one that goes on from it', async () => (await active()) === 'Everybody is here.')
  // Typed on and accepted at once: the field has not been read since.
  await typeFor(' Bring', ' fresh water.')
  await isInserted(() => display.run('xdotool', 'type', ' fresh').then(() => display.press('ctrl+alt+Return')))
  await typeFor(' Also', ' some bread.')
  const before = program.output().length
  await display.press('ctrl+a', 'ctrl+alt+Return')
  await until('the refusal', () => program.output().slice(before).includes('제안 수락 취소'))
  await display.press('ctrl+End')
  await typeFor(' And', ' nobody has to wait.')
  // Nothing lies over it.
  await overlay.locator('#close').click({ trial: true })
  await display.press('Escape')
  await overlay.locator('#panel:not(.visible)').waitFor({ state: 'attached' })

  await display.press('ctrl+v', 'ctrl+s')
  const letter = () => readFileSync(join(desktop.environment.HOME ?? '', 'letter-0.txt'), 'utf8').trim()
  await until('the letter', () => letter().endsWith('mine')).catch(() => {})
  expect(letter()).toBe(
    'Please send the report by email, if you can. Then we can start at once. Bring fresh water. Also Andmine',
  )
})
