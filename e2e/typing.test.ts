import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AccessibleDesktop } from './support/accessible-desktop.ts'
import { type Display, until } from './support/display.ts'
import type { Program } from './support/program.ts'
import { startTyping, type Typing } from './support/typing.ts'

let typing: Typing
let display: Display
let desktop: AccessibleDesktop
let program: Program

beforeAll(async () => {
  typing = await startTyping({ inputTelemetryEnabled: true, inputLearnTypedText: true })
  ;({ display, desktop, program } = typing)
})
afterAll(async () => {
  await typing?.stop()
})

/** Waits for the next reading of the focused field that looks like this in the log. */
async function isRead(reading: string, work: () => Promise<unknown>): Promise<void> {
  const before = program.output().length
  await work()
  const line = new RegExp(`입력 스냅샷: .*${reading} `, 'i')
  await until(`a reading with ${reading}`, () => line.test(program.output().slice(before)))
}

/** A new window's field has the focus some time after the window is there. */
async function hasField(app: string): Promise<void> {
  const before = program.output().length
  await until(`a field of ${app}`, async () => {
    await display.press('End')
    await pause(500)
    return new RegExp(`입력 스냅샷: .*edit=true .*app=${app} `, 'i').test(program.output().slice(before))
  })
}

/** Everything that the program keeps and says: databases with what is deleted in them, settings, its log. */
function keptText(): string {
  const files = readdirSync(program.dataFolder, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && !file.parentPath.includes('Chromium'))
    .map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'))
  return [...files, program.output()].join('\n')
}

test('sentences typed elsewhere are learned and shown, secrets leave no trace, and what is deleted is gone', async () => {
  const { main } = program
  await desktop.openEditor()
  await hasField('mousepad')
  await isRead('len=44 .*app=mousepad', () => display.type('Today the garden needs water in the evening.'))
  await desktop.openPage('Form', '<title>Form</title><textarea autofocus></textarea><input type=password>')
  await hasField('chrom\\S*')
  await isRead('len=38 .*app=chrom\\S*', () => display.type('Please send the numbers before Monday.'))

  await display.press('Tab')
  await isRead('pw=true', () => display.type('Correct horse battery staple.'))
  await desktop.open('Shell', 'xterm', '-T', 'Shell')
  await isRead('app=xterm', () => display.type('Log in with the hidden token.'))
  await main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    await desktopApi.suggestion.setConfig({ excludedApps: ['MOUSEPAD.exe'] })
  })
  await desktop.openEditor()
  await display.type('The diary says everything about him.')
  await pause(1000)

  const kept = keptText()
  expect(kept).toContain('Today the garden needs water')
  expect(kept).not.toMatch(/horse|hidden token|diary/i)

  await main.locator('nav').getByRole('button', { name: 'Knowledge' }).click()
  await main.getByRole('tab', { name: 'Input insights' }).click()
  await main.getByRole('tab', { name: 'Phrases' }).click()
  await main.getByText('Today the garden needs water in the evening').waitFor()
  await main.getByText('Please send the numbers before Monday').waitFor()

  await main.locator('nav').getByRole('button', { name: 'Settings' }).click()
  await main.getByRole('tab', { name: 'Input' }).click()
  await main.getByRole('button', { name: 'Delete all collected data' }).click()
  await main.getByText('Collected data deleted.').waitFor()
  expect(keptText()).not.toMatch(/garden|numbers before/i)
})
