import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AccessibleDesktop, openAccessibleDesktop } from './support/accessible-desktop.ts'
import { type Display, openDisplay, until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'
import type { TextWindow } from './support/text-window.ts'

const LONGEST_WAIT_FOR_CORRECTION_MS = 1200
const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-correction-'))
let display: Display
let desktop: AccessibleDesktop
let program: Program
let field: TextWindow

beforeAll(async () => {
  display = await openDisplay()
  desktop = await openAccessibleDesktop(display)
  program = await startProgram({
    args: ['--autostart'],
    dataFolder,
    display,
    environment: desktop.environment,
    settings: { language: 'en', onboardingCompleted: true },
  })
  await until('the observation', () => program.output().includes('input-intelligence initialized'))
  field = await desktop.openTextWindow()
  await field.focus()
})
afterAll(async () => {
  await program?.stop()
  await desktop?.stop()
  await display?.stop()
  rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 })
})

const reads = (text: string) => until(`"${text}"`, async () => (await field.text()) === text, 5000)
const corrections = () => program.output().split('오타 교정 1건').length - 1

test('a browser field gets the Korean that was meant, keeps every key, and a word put back stays', async () => {
  await display.type('dkssud ')
  await reads('안녕 ')
  await display.type('and hello dhsmf')
  await reads('안녕 and hello 오늘')

  await field.clear()
  await display.type('dkssudgktpdy dhsmfdms ghldmlrk dlTdjdy ')
  await reads('안녕하세요 오늘은 회의가 있어요 ')

  await field.clear()
  await display.type('rkskek ')
  await reads('가나다 ')
  await pause(300)
  await display.press(...Array(4).fill('BackSpace'))
  await display.type('rkskek ')
  await until('the word to be remembered', () => program.output().includes('사용자가 되돌림'))
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(await field.text()).toBe('rkskek ')

  await field.clear()
  await display.type('dkssud')
  await display.press('shift+Home')
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(await field.text()).toBe('dkssud')
})

test('an editor is corrected; a terminal and a password are not', async () => {
  await desktop.openEditor()
  const before = corrections()
  await display.type('dkssud ')
  await until('the correction in the editor', () => corrections() > before)
  await display.press('ctrl+a', 'ctrl+c')
  expect(await until('the copy', () => display.run('xclip', '-o', '-selection', 'clipboard').catch(() => ''))).toBe(
    '안녕',
  )

  const after = corrections()
  await desktop.open('Shell', 'xterm', '-T', 'Shell', '-e', 'cat')
  await display.type('dkssud ')
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  await desktop.openPage('Form', '<title>Form</title><input type=password autofocus>')
  await pause(1000)
  await display.type('dkssud ')
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(corrections()).toBe(after)
  expect(readFileSync(join(dataFolder, 'config.json'), 'utf8')).toContain('rkskek')
})
