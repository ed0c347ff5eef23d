import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { until } from './support/display.ts'
import { type Program, pageAfterCrash, startProgram } from './support/program.ts'
import { openRecords } from './support/records.ts'

/** The pickers over a real field: their keys are the display's own, taken and given back. */
let program: Program
let field: ReturnType<Page['locator']>

beforeAll(async () => {
  program = await startProgram({ settings: { language: 'en', theme: 'light' } })
  const { main, dataFolder } = program
  const database = openRecords(dataFolder)
  const insert = database.prepare(
    "INSERT INTO history (id, original_text, mode, status, duration, word_count, created_at, updated_at, app_version) VALUES (?, ?, 'dictation', 'completed', 1, 1, ?, ?, '1')",
  )
  // The newest has no words: its recognition failed.
  for (const [age, text] of ['', 'newest words', 'older words'].entries()) {
    insert.run(`record ${age}`, text, Date.now() - age * 60_000, Date.now())
  }
  database.close()

  await main.evaluate(() => {
    const area = document.createElement('textarea')
    area.id = 'field'
    area.style.cssText = 'position:fixed;inset:auto 0 0 0;height:80px;z-index:9999'
    document.body.append(area)
  })
  field = main.locator('#field')
  await field.click()
})
afterAll(() => program?.stop())

const isShown = (picker: Page) => picker.locator('#picker.is-shown').count()
async function openPicker(keys: string, name: string): Promise<Page> {
  await program.display.press(keys)
  const picker = await program.popup(name)
  await until(`the ${name}`, () => isShown(picker))
  return picker
}
async function expectKeysBack(typed: string) {
  await field.fill('')
  await program.display.type(typed)
  await until('the typed text', async () => (await field.inputValue()) === typed)
}

test('a chosen entry goes into the field that has the focus', async () => {
  const picker = await openPicker('ctrl+shift+v', 'history-popup')
  expect(await picker.locator('.row .text').allTextContents()).toEqual(['newest words', 'older words'])
  await field.fill('')
  await program.display.press('Down', 'Up', '2')
  await until('the inserted text', async () => (await field.inputValue()) === 'older words')
  await expectKeysBack('123')
})

test('an entry that cannot be inserted is offered for copying', async () => {
  const picker = await openPicker('ctrl+shift+v', 'history-popup')
  await field.fill('')
  // With it held, the paste would be another shortcut.
  await program.display.run('xdotool', 'keydown', 'shift')
  try {
    await picker.locator('.row').first().click()
    const result = await program.popup('result-popup')
    await result.getByText('newest words').waitFor()
  } finally {
    await program.display.run('xdotool', 'keyup', 'shift')
  }
  expect(await field.inputValue()).toBe('')
})

test('the other picker takes over, and a click elsewhere closes it', async () => {
  const history = await openPicker('ctrl+shift+v', 'history-popup')
  const commands = await openPicker('ctrl+shift+c', 'command-popup')
  expect(await commands.locator('.row').nth(2).textContent()).toContain('Translate')
  await until('the first picker to close', async () => (await isShown(history)) === 0)
  const corner = await field.evaluate((area) => {
    const { left, bottom } = area.getBoundingClientRect()
    return [screenX + left + 20, screenY + bottom - 20].map(String)
  })
  await program.display.run('xdotool', 'mousemove', ...corner, 'click', '1')
  await until('the picker to close', async () => (await isShown(commands)) === 0)
  await expectKeysBack('0')
})

test('the command picker marks what is done with a dictation', async () => {
  for (const [marked, next] of [
    [[], '0'],
    [['0'], 'KP_2'],
    [['2'], 'Escape'],
  ] as const) {
    const picker = await openPicker('ctrl+shift+c', 'command-popup')
    expect(await picker.locator('.row:has(.active-dot) .key').allTextContents()).toEqual(marked)
    await program.display.press(next)
    await until('the picker to close', async () => (await isShown(picker)) === 0)
  }
})

test('open settings show what the command picker chose', async () => {
  const { main, display } = program
  await main.getByRole('button', { name: 'Settings' }).click()
  await main.getByRole('tab', { name: 'LLM' }).click()
  const action = main.getByRole('combobox', { name: 'Default Post-Processing Command' })
  for (const [digit, shown] of [
    ['0', 'Leave as spoken'],
    ['1', 'My command'],
  ] as const) {
    await openPicker('ctrl+shift+c', 'command-popup')
    await display.press(digit)
    await until(shown, async () => (await action.inputValue()).startsWith(shown))
  }
})

test('a crashed picker gives the keys back and comes again', async () => {
  const picker = await openPicker('ctrl+shift+v', 'history-popup')
  const session = await picker.context().newCDPSession(picker)
  session.send('Page.crash').catch(() => {})
  await until('the crash', () => program.output().includes('[history-popup] renderer process gone: crashed'))
  await expectKeysBack('99')
  await until('a new page', () => program.output().includes('[history-popup] renderer reloaded after crashed'))
  await program.display.press('ctrl+shift+v')
  const again = await pageAfterCrash(program, 'popups/history-popup/index.html')
  await until('the picker', () => isShown(again))
  expect(await again.locator('.row').count()).toBe(2)
  await program.display.press('Escape')
  await expectKeysBack('5')
})

test('the keys of a browser do nothing in the window', async () => {
  const { main, display } = program
  await main.evaluate(() => Object.assign(globalThis, { isTheSame: true }))
  await field.click()
  await field.fill('')
  await display.press('ctrl+shift+i', 'ctrl+r', 'F5', 'ctrl+p')
  await display.type('abc')
  await display.press('ctrl+a', 'ctrl+x', 'ctrl+v', 'ctrl+v')
  await until('the text', async () => (await field.inputValue()) === 'abcabc')
  expect(await main.evaluate(() => 'isTheSame' in globalThis)).toBe(true)
  const windows = await display.run('xdotool', 'search', '--onlyvisible', '--name', 'DevTools').catch(() => '')
  expect(windows.trim()).toBe('')
})
