import { mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { RAW } from '../src/shared/theme/tokens.ts'
import { openDisplay, until } from './support/display.ts'
import { openPixel } from './support/pixel.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'

const english: Record<string, string> = JSON.parse(
  readFileSync(new URL('../src/locales/en.json', import.meta.url), 'utf8'),
)

const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-start-'))
let program: Program
beforeAll(async () => {
  program = await startProgram({ dataFolder, settings: { language: 'en' } })
})
afterAll(async () => {
  await program?.stop()
  removeFolder(dataFolder)
})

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

test('each page starts at its top, also while the first one has no scrollbar yet', async () => {
  const { main } = program
  const session = await main.context().newCDPSession(main)
  const source = 'window.requestIdleCallback = () => 0'
  const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', { source })
  await main.reload()
  const open = (page: string) => main.getByRole('button', { name: english[page] ?? '', exact: true }).click()
  const topOfPage = async () => (await main.locator('main > div > *').first().boundingBox())?.y
  const top = await topOfPage()
  await open('nav.settings')
  await main.locator('main').hover()
  await until('a scrolled page', async () => {
    await main.mouse.wheel(0, 100)
    return (await topOfPage()) !== top
  })
  await open('nav.commands')
  await until('the top', async () => (await topOfPage()) === top, 5000)
  await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
  await main.reload()
})

test('nothing on the first page jumps before it is known that the local AI is off', async () => {
  const { main } = program
  const isOff = () => main.getByText(english['home.status.llmOffline'] ?? '').waitFor()
  await isOff()
  await main.reload()
  await isOff()
  for (const page of ['nav.records', 'nav.home']) {
    await main.getByRole('button', { name: english[page] ?? '', exact: true }).click()
  }
  await isOff()
  const moved = await main.evaluate(`new Promise((resolve) => {
    const nodesOf = (entry) => entry.sources.map(({ node }) => node?.parentElement?.closest('main, nav') && node.textContent)
    new PerformanceObserver((list) => resolve(list.getEntries().flatMap(nodesOf).filter(Boolean)))
      .observe({ type: 'layout-shift', buffered: true })
    setTimeout(resolve, 1000, [])
  })`)
  expect(moved).toEqual([])
})

test('credentials are used, and stand in no file and no log line', async () => {
  const { main } = program
  await main.evaluate(`(async () => {
    await desktopApi.config.set({ key: 'authToken', value: 'secret-login' })
    const { data } = await desktopApi.config.getAll()
    const providers = Object.entries(data.sttProviderConfigs).map(([id, provider]) => [
      id,
      { ...provider, apiKey: 'secret-' + id, baseUrl: 'http://127.0.0.1:9' },
    ])
    await desktopApi.config.set({ key: 'sttProviderConfigs', value: Object.fromEntries(providers) })
    for (const [id] of providers) await desktopApi.stt.testConnection({ provider: id, apiKey: 'secret-' + id, baseUrl: 'http://127.0.0.1:9' })
  })()`)
  expect(await main.evaluate('desktopApi.config.get({ key: "authToken" })')).toMatchObject({ data: 'secret-login' })
  expect(await program.stop()).toBe(0)

  const entries = readdirSync(dataFolder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  const holding = files.filter((path) => readFileSync(path).includes('secret-'))
  expect(files.length).toBeGreaterThan(10)
  expect(holding).toEqual([])
  expect(program.output()).not.toContain('secret-')
})

test('a polite end disposed everything', () => {
  expect(program.output()).toContain('failed=-, timedOut=-')
})

test('a dark window opens in its own colour, without a light flash', async () => {
  const display = await openDisplay()
  const pixel = openPixel(display.name, 900, 700)
  const seen = new Set([pixel.colour()])
  const watching = setInterval(() => seen.add(pixel.colour()), 5)
  const dark = await startProgram({ display, settings: { theme: 'dark' } })
  clearInterval(watching)
  pixel.close()
  await dark.stop()
  await display.stop()
  expect([...seen]).toEqual(['#000000', RAW.dark.bg.app])
})
