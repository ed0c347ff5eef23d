import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'

const english: Record<string, string> = JSON.parse(
  readFileSync(new URL('../src/locales/en.json', import.meta.url), 'utf8'),
)

let program: Program
beforeAll(async () => {
  program = await startProgram({ settings: { language: 'en' } })
})
afterAll(() => program?.stop())

test('the first window shows texts of the chosen language, on the display', async () => {
  const { main, display } = program
  await main.getByText(english['nav.records'] ?? '', { exact: true }).waitFor()
  const title = await display.run('xdotool', 'getwindowname', await display.run('xdotool', 'getactivewindow'))
  expect(title).toBe('Vyra Zared')
})

test('a second start hands over to the first and ends', async () => {
  expect(await program.startAgain('vyra-voice://somewhere-else')).toBe(0)
  await until('the link in the first program', () => program.output().includes('Unknown deep link host'))
})

test('a reloaded page reaches the main process again', async () => {
  const { main } = program
  await main.reload()
  await main.getByText(english['nav.records'] ?? '', { exact: true }).waitFor()
  expect(await main.evaluate('desktopApi.config.getAll()')).toMatchObject({ success: true, data: { language: 'en' } })
})

test('a polite end disposes everything and answers 0', async () => {
  expect(await program.stop()).toBe(0)
  expect(program.output()).toContain('failed=-, timedOut=-')
})
