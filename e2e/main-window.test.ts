import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { writeScript } from '../speech-engine/script.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { ask } from './support/program.ts'
import { manyRecords, newestRecord, openRecords, writeRecords } from './support/records.ts'
import { removeFolder } from './support/remove-folder.ts'
import { openFileManager, openSessionBus, type SessionBus } from './support/session-bus.ts'
import { SPEECH, writeProgram } from './support/stand-ins.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-window-'))
const scriptFile = join(folder, 'engine.json')
const contentOf = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '')
const hears = (text: string) => writeScript(scriptFile, { text })

let dictation: Dictation
let main: Page
let bus: SessionBus
let shownFiles: readonly string[]
beforeAll(async () => {
  hears('')
  writeProgram(join(folder, 'xdg-open'), `printf %s "$1" > ${join(folder, 'opened')}`)
  bus = await openSessionBus(folder)
  shownFiles = await openFileManager(bus)
  dictation = await startDictation(SPEECH, {
    environment: {
      SPEECH_ENGINE_SCRIPT: scriptFile,
      MICROPHONE_SPEED: '3',
      PATH: [folder, process.env.PATH].join(delimiter),
      DBUS_SESSION_BUS_ADDRESS: bus.address,
    },
  })
  main = dictation.program.main
})
afterAll(async () => {
  await dictation?.stop()
  await bus?.stop()
  removeFolder(folder)
})
beforeEach(async () => {
  for (const page of ['Home', 'Records']) await main.locator('nav').getByRole('button', { name: page }).click()
})

const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true })
const row = (text: string) => main.locator('[data-record-id]', { hasText: text })
const storedTexts = () =>
  main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    const answer = await desktopApi.history.getAll({ page: 0, pageSize: 50 })
    return answer.success ? answer.data.entries.map((entry) => entry.originalText) : []
  })

async function dictate(text: string): Promise<void> {
  hears(text)
  await dictation.window.focus()
  await dictation.speak()
  await row(text).waitFor()
  // It is kept before it is inserted, and would follow the focus into this window.
  await dictation.logged(/Text inserted|Text insert failed/)
}

/** Types as an input method does, which needs the next keys itself before they are keys of the page. */
async function compose(text: string, ...keys: string[]): Promise<void> {
  const session = await main.context().newCDPSession(main)
  await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  for (const key of keys) {
    const event = { key, code: key, windowsVirtualKeyCode: 229 }
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  }
  await session.send('Input.insertText', { text })
  await session.detach()
}

test('a dictation is in the open records at once, to be edited, tagged, found, played and exported', async () => {
  await main.getByText('No records yet').waitFor()
  expect(await button('Export as Markdown').isDisabled()).toBe(true)
  await dictate('Call the dentist on Friday')

  await row('dentist').click()
  await button('Edit').click()
  await main.keyboard.type(' at night')
  await main.keyboard.press('Escape')
  await button('Edit').click()
  await main.keyboard.type(' at noon')
  expect(await main.getByRole('textbox', { name: 'Original' }).inputValue()).toBe('Call the dentist on Friday at noon')
  await main.getByRole('textbox', { name: 'Original' }).fill('Call the dentist on Monday')
  // As another device may meanwhile.
  const record = await newestRecord(dictation.program)
  await ask(dictation.program, 'history.update', { id: record?.id, title: 'Teeth' })
  await main.keyboard.press('Control+Enter')
  await row('Teeth Call the dentist on Monday').waitFor()
  await button('Edit').click()
  await main.getByPlaceholder('Title', { exact: true }).fill('Dentist')
  await main.keyboard.press('Control+Enter')
  await row('Dentist Call the dentist on Monday').waitFor()

  await button('Add tag').click()
  await compose('병원', 'Enter')
  expect(await main.getByRole('textbox', { name: 'Add tag' }).inputValue()).toBe('병원')
  await main.keyboard.press('Enter')
  await button('#병원').waitFor()

  await button('Play recording').click()
  await button('Stop playback').waitFor()
  await button('Stop playback').click()

  await dictate('Buy milk')
  await main.getByRole('searchbox').focus()
  await compose('月曜日', 'ArrowDown', 'Escape')
  expect(await main.locator('input:focus').inputValue()).toBe('月曜日')
  await main.getByRole('searchbox').clear()
  await main.getByRole('searchbox').pressSequentially('monday', { delay: 20 })
  await until('only the match', async () => (await main.locator('[data-record-id]').count()) === 1)
  await row('Dentist').waitFor()
  await main.keyboard.press('ArrowDown')
  await main.locator('[data-record-id]:focus', { hasText: 'Dentist' }).waitFor()
  await button('Export as Markdown').click()
  const notice = await main.getByText('Saved as Markdown').textContent()
  const file = notice?.split(': ')[1] ?? ''
  const exported = readFileSync(file, 'utf8')
  expect(exported).toContain('## #병원')
  expect(exported).not.toContain('milk')
  await until('its folder', () => shownFiles.includes(file))

  // As another device did it meanwhile.
  const historyId = await row('Dentist').getAttribute('data-record-id')
  await main.evaluate(`desktopApi.memo.removeTag({ historyId: '${historyId}', tag: '병원' })`)
  await button('Remove tag #병원').click()
  await button('Remove tag #병원').waitFor({ state: 'detached' })
})

test('a dictation without words says what failed on each page, can be heard, and offers nothing to copy', async () => {
  const faults = [{ path: '/transcribe', kind: 'refuse', status: 400, stays: true }]
  writeFileSync(scriptFile, JSON.stringify({ faults }))
  await dictation.window.focus()
  await dictation.speak()
  await row('Transcription failed. Please try again. Recording kept.').waitFor()
  await main.locator('nav').getByRole('button', { name: 'Home' }).click()
  await button(/Transcription failed.*Recording kept/).click()
  await button('Play recording').waitFor()
  expect(await button('Copy').count()).toBe(0)
})

test('links in what a model wrote open in the browser, or say that they can’t', async () => {
  await dictate('Two pages')
  const database = openRecords(dictation.program.dataFolder)
  database.exec(
    "UPDATE history SET summary_text = 'www.one.example http://two.example' WHERE original_text = 'Two pages'",
  )
  database.close()
  await main.reload()
  await main.locator('nav').getByRole('button', { name: 'Records' }).click()
  await row('Two pages').click()
  await main.getByRole('link', { name: 'www.one.example' }).click()
  await until('the page', () => contentOf('opened').startsWith('https://www.one.example'))
  await main.getByRole('link', { name: 'http://two.example' }).click()
  await main.getByText("Couldn't open the page: http://two.example").waitFor()
})

test('a deletion can be undone until its notice ends, whatever ends it', async () => {
  await main.evaluate(() => {
    // A busy machine would need longer for the next steps than a notice stays.
    const { setTimeout } = globalThis
    const keepNotices = (run: () => void, delay = 0) => setTimeout(run, delay === 5000 ? 300_000 : delay)
    Object.assign(globalThis, { setTimeout: keepNotices })
  })
  await dictate('First to go')
  await dictate('Second to go')
  const remove = async (text: string) => {
    await row(text).click()
    await button('Delete').click()
    await row(text).waitFor({ state: 'detached' })
  }
  await remove('First to go')
  await button('Undo').click()
  await row('First to go').waitFor()
  await remove('First to go')
  expect(await storedTexts()).toContain('First to go')
  await remove('Second to go')
  await until('the first deletion', async () => !(await storedTexts()).includes('First to go'))
  expect(await storedTexts()).toContain('Second to go')

  // The start page doesn't offer what is on its way out.
  await main.locator('nav').getByRole('button', { name: 'Home' }).click()
  const recent = main.getByRole('region', { name: 'Recent records' })
  await recent.getByRole('button').nth(1).waitFor()
  expect(await recent.getByText('Second to go').count()).toBe(0)
  await button('Undo').click()
  await recent.getByText('Second to go').waitFor()
})

test('a deletion that ends late leaves the search that was made since', async () => {
  await main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    for (const word of ['apple', 'apple pie', 'banana']) await desktopApi.dictionary.add({ word })
  })
  await main.locator('nav').getByRole('button', { name: 'Dictionary' }).click()
  const words = main.getByRole('list', { name: 'Dictionary' }).getByRole('listitem')
  const search = main.getByPlaceholder('Search words')
  await search.fill('apple')
  await button('Delete apple').click()
  await search.fill('banana')
  await words.filter({ hasText: 'banana' }).waitFor()
  await words.filter({ hasText: 'apple' }).waitFor({ state: 'detached' })
  await button('Close').and(main.locator('[aria-live] *')).click()
  // Long enough for the list to be read again.
  await main.waitForTimeout(500)
  expect(await words.allInnerTexts()).toEqual([expect.stringContaining('banana')])
})

test('a word far down the dictionary is edited without losing the place', async () => {
  await main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    for (let number = 0; number < 60; number++) await desktopApi.dictionary.add({ word: `Term ${number}` })
  })
  await main.locator('nav').getByRole('button', { name: 'Dictionary' }).click()
  await button(/Show more/).click()
  await button('Edit Term 0').click()
  await main.getByRole('textbox', { name: 'Word' }).fill('First term')
  await button('Save').click()
  await button('Edit First term').waitFor()
})

test('another dictation key is recorded with the real key and works at once', async () => {
  const { display, window } = dictation
  await button('Settings').click()
  await button('Remove Right Alt').first().click()
  await display.activate('^Vyra Zared$')
  const focused = (name: string) =>
    until(`the focus on "${name}"`, () => main.evaluate((text) => document.activeElement?.textContent === text, name))
  await button('Dictation — Add').focus()
  await display.press('Return')
  await focused('Press the key or mouse button you want')
  await display.press('a')
  await focused('Record again')
  await display.press('Return')
  await focused('Press the key or mouse button you want')
  await display.press('F8')
  await focused('Save')
  await display.press('Return')
  await main.getByText('F8', { exact: true }).waitFor()

  hears('With the new key.')
  await window.focus()
  await window.clear()
  await display.run('xdotool', 'keydown', 'F8')
  await dictation.logged(/The recording has been played/)
  await display.run('xdotool', 'keyup', 'F8')
  await until('the text', async () => (await window.text()) === 'With the new key.')
  await button('Dictation — Reset to Default').click()
  await button('Remove F8').waitFor({ state: 'detached' })
})

test('the key of "/" leads to the search also where it writes a full stop, as on a Russian keyboard', async () => {
  const { display } = dictation
  onTestFinished(() => display.run('setxkbmap', 'us').then(() => undefined))
  await button('Dictionary').click()
  await display.activate('^Vyra Zared$')
  await display.run('setxkbmap', 'ru')
  await display.press('period')
  await main.locator('main input[type=search]:focus').waitFor()
})

test('a shortcut is the letter that its key writes on a German keyboard', async () => {
  const { display, program } = dictation
  onTestFinished(() => display.run('setxkbmap', 'us').then(() => undefined))
  await button('Settings').click()
  await display.activate('^Vyra Zared$')
  await display.run('setxkbmap', 'de')
  for (const [key, printed] of [
    ['odiaeresis', 'Ö'],
    ['minus', '-'],
    ['ssharp', 'ß'],
    ['z', 'Z'],
  ]) {
    await button('Recent dictation — Add').click()
    await main.getByText('Press the key or mouse button you want').waitFor()
    await display.press(`ctrl+alt+${key}`)
    await button('Save').click()
    await button(`Remove Ctrl + Alt + ${printed}`).waitFor()
  }
  await display.press('ctrl+alt+z')
  const picker = await program.popup('history-popup')
  await picker.locator('#picker.is-shown').waitFor()
  await display.press('Escape')
  await button('Recent dictation — Reset to Default').click()
})

test('whoever can’t change a shortcut reads which other one is in the way', async () => {
  await button('Settings').click()
  await main.evaluate(async () => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi
    }
    const modifiers = { ctrl: true, alt: false, shift: true, meta: false }
    const keys = [86, 120].map((code) => ({ device: 'keyboard' as const, code, ...modifiers }))
    await desktopApi.keybinding.setBindings({ actionId: 'history-popup', bindings: [] })
    await desktopApi.keybinding.setBindings({ actionId: 'caption', bindings: keys })
    await desktopApi.keybinding.resetAction({ actionId: 'history-popup' })
  })
  await button('Remove Ctrl + Shift + F9').click()
  await main.getByRole('alert').getByText('Conflicts with Recent dictation').waitFor()
  await button('Live captions — Reset to Default').click()
})

test('a key goes to its own provider only', async () => {
  const received: Record<string, string[]> = { openai: [], groq: [] }
  const servers = Object.values(received).map((keys) =>
    createServer((request, response) => {
      keys.push(request.headers.authorization ?? '')
      response.end('{"data":[]}')
    }).listen(0, '127.0.0.1'),
  )
  await Promise.all(servers.map((server) => once(server, 'listening')))
  const addresses = servers.map((server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`)

  await button('Settings').click()
  await main.getByRole('tab', { name: 'STT' }).click()
  const choose = async (name: string) => {
    await main.getByRole('combobox', { name: 'Engine' }).click()
    await main.getByRole('option', { name }).click()
  }
  const key = main.getByRole('textbox', { name: 'API key' })
  await choose('OpenAI Whisper')
  await button('Show').click()
  await key.fill('key-of-openai')
  await main.getByRole('textbox', { name: 'API endpoint URL' }).fill(addresses[0] ?? '')
  await choose('Groq Whisper LPU')
  expect(await key.inputValue()).toBe('')
  await key.fill('key-of-groq')
  await main.getByRole('textbox', { name: 'API endpoint URL' }).fill(addresses[1] ?? '')
  for (const [id, name] of Object.entries({ openai: 'OpenAI Whisper', groq: 'Groq Whisper LPU' })) {
    await choose(name)
    await button('Test connection').click()
    await until(`the test of ${name}`, () => received[id]?.length)
  }
  expect(received).toEqual({ openai: ['Bearer key-of-openai'], groq: ['Bearer key-of-groq'] })
  const result = main.getByText(/^(Connected in|The connection )/)
  await result.waitFor()
  await key.fill('another-key')
  await result.waitFor({ state: 'detached' })
  await choose('Local Whisper')
  for (const server of servers) server.close()
})

test('a pause that outlasts the consent can be ended, and typo correction with it', async () => {
  await button('Settings').click()
  await main.getByRole('tab', { name: 'Input' }).click()
  const flip = async (name: string, isOn: boolean) => {
    await main.getByText(name, { exact: true }).waitFor()
    await main.getByRole('switch', { name, exact: true }).click({ force: true })
    await main.getByRole('switch', { name, exact: true, checked: isOn }).waitFor()
  }
  await flip('Collect input data', true)
  await flip('Pause', true)
  await flip('Collect input data', false)
  await flip('Pause', false)
  await flip('Correct typos automatically', false)
  await flip('Correct typos automatically', true)
  // The switch still has the focus, and takes no letters.
  await main.keyboard.press('Control+1')
  await main.getByRole('heading', { name: 'Today' }).waitFor()
})

test('each settings tab opens, at its top', async () => {
  await button('Settings').click()
  for (const tab of await main.getByRole('tab').all()) {
    await tab.click()
    const heading = main.getByRole('tabpanel').getByRole('heading', { level: 2 })
    expect(await heading.textContent()).toBe(await tab.textContent())
    await until('the top', () => heading.evaluate((element) => element.getBoundingClientRect().top > 0))
    for (const select of await main.getByRole('tabpanel').getByRole('combobox').all()) {
      await until('what is chosen', async () => (await select.inputValue()) !== '')
    }
    await main.getByRole('tabpanel').evaluate((panel) => panel.lastElementChild?.lastElementChild?.scrollIntoView())
  }

  // A tab that is asked for again after the user has left it.
  for (const [left, id, name] of [
    ['About', 'audio', 'Audio'],
    ['General', 'audio', 'Audio'],
    ['Audio', 'general', 'General'],
  ]) {
    await main.getByRole('tab', { name: left }).click()
    await main.evaluate(`dispatchEvent(new CustomEvent('vyra:open-settings', { detail: { tab: '${id}' } }))`)
    await main.getByRole('tab', { name, selected: true }).waitFor()
  }
})

test('theme and language change everywhere at once', async () => {
  const background = () => main.evaluate(() => getComputedStyle(document.body).backgroundColor)
  await button('Settings').click()
  const choose = async (field: string, option: string) => {
    await main.getByRole('combobox', { name: field }).click()
    await main.getByRole('option', { name: option, exact: true }).click()
  }
  await choose('Theme', 'Light')
  await until('light', async () => (await background()) === 'rgb(242, 245, 251)')
  await choose('Theme', 'Dark')
  await until('dark', async () => (await background()) === 'rgb(10, 14, 28)')
  await choose('Theme', 'Nord')
  await until('nord', async () => (await background()) === 'rgb(36, 41, 51)')
  await choose('Language', '한국어')
  await main.locator('nav').getByRole('button', { name: '기록' }).click()
  await main.getByRole('heading', { name: '기록', level: 1 }).waitFor()
  expect(await main.evaluate(() => document.documentElement.lang)).toBe('ko')

  // As from another device: the last of two holds, and the window stores neither again.
  const changes = await main.evaluate(`(async () => {
    const seen = []
    desktopApi.config.onChanged(({ value }) => seen.push(value))
    for (const value of ['de', 'en']) void desktopApi.config.set({ key: 'language', value })
    while (seen.length < 2) await new Promise((resolve) => setTimeout(resolve, 50))
    await new Promise((resolve) => setTimeout(resolve, 500))
    return seen
  })()`)
  expect(changes).toEqual(['de', 'en'])
  await main.getByRole('heading', { name: 'Records', level: 1 }).waitFor()
})

test('one press finds the favourite that lies many pages back', async () => {
  const records = [...manyRecords(220), { text: 'The oldest of all', minutesAgo: 100_000 }]
  writeRecords(dictation.program.dataFolder, records)
  await main.getByRole('searchbox').fill('oldest')
  await row('The oldest of all').click()
  await button('Add to favorites').click()
  await main.getByRole('searchbox').fill('')
  await row('The oldest of all').waitFor({ state: 'detached' })
  await button('Favorites').click()
  await button('Search older records').click()
  await row('The oldest of all').waitFor()
})
