import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type Accessible, openAccessibilityBus } from '../speech-engine/focus/accessibility-bus.ts'
import { childrenOf } from '../speech-engine/focus/focus-tracker.ts'
import { BASE, THEME_KEYS, type ThemeKey } from '../src/shared/theme/palettes.ts'
import { openAccessibleDesktop } from './support/accessible-desktop.ts'
import { DICTATION_KEY } from './support/dictation.ts'
import { openDisplay, until } from './support/display.ts'
import { writeMeetings } from './support/meetings.ts'
import { type Program, startProgram } from './support/program.ts'
import { manyRecords, writeRecords } from './support/records.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'
import { isSuggested } from './support/suggestion.ts'
import { startTyping } from './support/typing.ts'

const CHECKER = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Popups are no documents: they have neither regions nor a first heading. The last one misses labels out of sight. */
const LEFT_OUT = ['region', 'page-has-heading-one', 'label-title-only']

let models: ModelServer
let program: Program
let main: Page
beforeAll(async () => {
  models = await startModelServer()
  program = await startProgram({ settings: { language: 'en', theme: 'light', ollamaServerUrl: models.url } })
  main = program.main
  writeRecords(program.dataFolder, [
    { text: 'Please move the release to Thursday.', title: 'Release', tags: ['work'] },
    { text: 'Buy milk', minutesAgo: 3000 },
    { text: '', errorCode: 106, minutesAgo: 5 },
  ])
  writeMeetings(program.dataFolder, [
    {
      title: 'Budget',
      transcript: '[00:01] [Me] Old line',
      documents: [{ title: 'Minutes', content: '# Now\n\n- [ ] Call' }],
    },
    { title: '', transcript: '[00:01] Another line' },
  ])
})
afterAll(async () => {
  await program?.stop()
  await models?.close()
})

const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true })
const goTo = (page: string) => () => main.locator('nav').getByRole('button', { name: page, exact: true }).click()
const openTab = (name: string) => () => main.getByRole('tab', { name }).click()
const pressEscape = () => main.keyboard.press('Escape')
const inTurn =
  (...steps: (() => Promise<unknown>)[]) =>
  async () => {
    for (const step of steps) await step()
  }

/** What the checker finds, with the element that it means. */
async function faultsOf(page: Page, options: RunOptions): Promise<string[]> {
  if (!(await page.evaluate('"axe" in globalThis'))) await page.evaluate(CHECKER)
  const { violations } = (await page.evaluate(`axe.run(document, ${JSON.stringify(options)})`)) as AxeResults
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, any }) => `${id}: ${html.slice(0, 160)} ${any[0]?.message ?? ''}`),
  )
}

/** What goes from one colour to another is fainter on its way. */
const isStill = (page: Page) =>
  page.evaluate(async () => {
    // What a new theme changes is drawn by the second picture.
    for (let pictures = 0; pictures < 2; pictures++) await new Promise(requestAnimationFrame)
    const moving = document.getAnimations().filter(
      // Scroll bars move with what is scrolled, and some things for ever.
      ({ timeline, effect }) => timeline === document.timeline && effect?.getComputedTiming().endTime !== Infinity,
    )
    await Promise.allSettled(moving.map(({ finished }) => finished))
  })

async function check(name: string, page: Page = main): Promise<string[]> {
  // What was just opened fetches what it shows, and fades in.
  await page.waitForTimeout(300)
  const faults = await faultsOf(page, { rules: Object.fromEntries(LEFT_OUT.map((rule) => [rule, { enabled: false }])) })
  const found = faults.map((fault) => `${name}, light: ${fault}`)
  for (const theme of THEME_KEYS.filter((theme) => theme !== 'light')) {
    await wear(theme, page)
    const faint = await faultsOf(page, { runOnly: ['color-contrast'] })
    found.push(...faint.map((fault) => `${name}, ${theme}: ${fault}`))
  }
  await wear('light', page)
  return found
}

async function wear(theme: ThemeKey, page: Page): Promise<void> {
  await main.evaluate(`desktopApi.config.setTheme({ theme: '${theme}' })`)
  const background = 'getComputedStyle(document.body).getPropertyValue("--vy-bg-app")'
  await until(theme, async () => (await page.evaluate(background)) === BASE[theme].bg.app)
  await isStill(page)
}

test('every page, dialog and menu can be read and heard, in every theme', async () => {
  const faults: string[] = []
  const views: [string, () => Promise<unknown>][] = [
    ['home', goTo('Home')],
    ['records', goTo('Records')],
    ['a record', () => main.locator('[data-record-id]', { hasText: 'Release' }).click()],
    ['the menu of records', () => button('More').click()],
    ['meetings', inTurn(pressEscape, goTo('Meeting'))],
    ['a meeting', () => main.getByRole('button', { name: /^Budget/ }).click()],
    ['the transcript', openTab('Transcript')],
    ['correcting a line', () => button('Old line').click()],
    ['the documents', openTab('Documents')],
    ['the notes', openTab('Notes')],
    ['the questions', () => button('Ask').click()],
    [
      'deleting a meeting',
      inTurn(
        () => button('Close questions').click(),
        () => main.getByRole('toolbar').getByRole('button', { name: 'Delete' }).click(),
      ),
    ],
    ['talking', inTurn(pressEscape, goTo('AI chat'))],
    ['commands', goTo('Commands')],
    ['dictionary', goTo('Dictionary')],
    ['knowledge', goTo('Knowledge')],
    ['insights', () => main.getByRole('tab').nth(1).click()],
    ['settings', goTo('Settings')],
  ]
  for (const [name, open] of views) {
    await open()
    faults.push(...(await check(name)))
  }
  for (const tab of await main.getByRole('tab').all()) {
    await tab.click()
    faults.push(...(await check(`settings, ${await tab.textContent()}`)))
  }
  expect([...new Set(faults)]).toEqual([])
})

test('whoever opens a page with a key goes on in it, and hears how much a search finds', async () => {
  await goTo('Home')()
  await main.locator('nav').getByRole('button', { name: 'Records' }).press('Enter')
  await until('the page', () => main.evaluate(() => document.activeElement?.matches('main h1')))
  await main.getByRole('searchbox').fill('milk')
  await main.locator('[aria-live]', { hasText: /^1 result$/ }).waitFor({ state: 'attached' })
  writeRecords(program.dataFolder, manyRecords(240))
  await main.getByRole('searchbox').fill('contract')
  await main.locator('[aria-live]', { hasText: /^60 results$/ }).waitFor({ state: 'attached' })
})

test('a screen reader on Linux is told what the window shows', async () => {
  await using started = new AsyncDisposableStack()
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const desktop = started.adopt(await openAccessibleDesktop(display), (desktop) => desktop.stop())
  const { environment } = desktop
  const status = ['--session', '--print-reply', '--dest=org.a11y.Bus', '/org/a11y/bus']
  const setOn = [...status, 'org.freedesktop.DBus.Properties.Set', 'string:org.a11y.Status']
  for (const name of ['IsEnabled', 'ScreenReaderEnabled']) {
    execFileSync('dbus-send', [...setOn, `string:${name}`, 'variant:boolean:true'], { env: environment })
  }
  const other = await startProgram({ settings: { language: 'en' }, display, environment })
  started.defer(async () => void (await other.stop()))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', environment.DBUS_SESSION_BUS_ADDRESS)
  const bus = await openAccessibilityBus()
  if (!bus) throw new Error('There is no accessibility bus')
  started.defer(() => bus.close())
  const namesBelow = async (element: Accessible): Promise<unknown[]> => {
    const children = await childrenOf(bus, element).catch(() => [])
    const names = await Promise.all(children.map(namesBelow))
    return [await bus.property(element, 'Accessible.Name').catch(() => ''), ...names.flat()]
  }
  const root = ['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root'] as const
  await until('the buttons', async () => (await namesBelow(root)).includes('Records'))
})

test('every page fits into the narrow tile that a window manager may give it', async () => {
  const session = await main.context().newCDPSession(main)
  const tile = { width: 350, height: 760, deviceScaleFactor: 1, mobile: false }
  await session.send('Emulation.setDeviceMetricsOverride', tile)
  const tooWide: string[] = []
  for (const page of ['Home', 'Records', 'Meeting', 'Commands', 'Dictionary', 'Knowledge', 'Settings']) {
    await goTo(page)()
    await main.getByRole('heading', { level: 1 }).waitFor()
    const content = main.locator('main > [data-overlayscrollbars-viewport]')
    if (await content.evaluate((view) => view.scrollWidth > view.clientWidth)) tooWide.push(page)
  }
  await session.send('Emulation.clearDeviceMetricsOverride')
  await session.detach()
  expect(tooWide).toEqual([])
})

test('every popup can be read and heard, in every theme', async () => {
  models.planAlways('/api/generate', {
    reply: ({ text }) => (text.includes('<|turn>model') ? ' to the team.' : '없음'),
  })
  await using started = new AsyncDisposableStack()
  const typing = await startTyping(
    {
      theme: 'light',
      ollamaServerUrl: models.url,
      inputTelemetryEnabled: true,
      suggestionEnabled: true,
      typoAutoCorrectUseModel: false,
    },
    { MICROPHONE_WAV: SPEECH, SPEECH_ENGINE_SCRIPT: 'none' },
  )
  started.defer(() => typing.stop())
  const { display, desktop, program } = typing
  main = program.main
  pretendSpeechModel(program.dataFolder)
  writeRecords(program.dataFolder, [{ text: 'Please move the release to Thursday.' }])
  const key = (type: 'keydown' | 'keyup', name: string) => () => display.run('xdotool', type, name)
  const isShown = (picker: string) => async () => (await program.popup(picker)).locator('#picker.is-shown').waitFor()

  await desktop.openEditor()
  const faults: string[] = []
  const popups: [name: string, open: () => Promise<unknown>, close: () => Promise<unknown>][] = [
    [
      'suggestion-overlay',
      inTurn(
        () => display.type('Please send the report'),
        () => until('the model', () => program.output().includes('워밍업 완료')),
        () => isSuggested(program, 'to the team.'),
      ),
      () => display.press('Escape'),
    ],
    ['caption-overlay', () => display.press('ctrl+shift+Alt_R'), () => display.press('ctrl+shift+Alt_R')],
    ['recording-tip', key('keydown', DICTATION_KEY), key('keyup', DICTATION_KEY)],
    ['screen-ocr', () => display.press('ctrl+alt+o'), () => display.press('Escape')],
    [
      'history-popup',
      inTurn(() => display.press('ctrl+shift+v'), isShown('history-popup')),
      () => display.press('Escape'),
    ],
    [
      'command-popup',
      inTurn(() => display.press('ctrl+shift+c'), isShown('command-popup')),
      () => display.press('Escape'),
    ],
    [
      'result-popup',
      // With it held, the paste would be another shortcut, and the text is offered instead.
      inTurn(
        () => display.press('ctrl+shift+v'),
        isShown('history-popup'),
        key('keydown', 'shift'),
        async () => (await program.popup('history-popup')).locator('.row').first().click(),
        async () => (await program.popup('result-popup')).locator('.is-visible').hover(),
      ),
      key('keyup', 'shift'),
    ],
  ]
  for (const [name, open, close] of popups) {
    await open()
    faults.push(...(await check(name, await program.popup(name))))
    await close()
  }
  expect([...new Set(faults)]).toEqual([])
})
