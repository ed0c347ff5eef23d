import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import { TIMING } from '../src/shared/constants.ts'
import { DICTATION_KEY, DICTATION_KEY_CODE, type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { pressTwice } from './support/double-press.ts'
import { newestRecord } from './support/records.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'
import { openTextWindow } from './support/text-window.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-script-'))
const scriptFile = join(folder, 'engine.json')
const engine = (script: EngineScript) => writeScript(scriptFile, script)
const goOn = join(folder, 'go-on')
/** Keeps the engine's answers back until there is the file `goOn`. */
function engineHolds(text: string): void {
  rmSync(goOn, { force: true })
  engine({ text, faults: [{ path: '/transcribe', kind: 'slow', until: goOn, stays: true }] })
}

let dictation: Dictation
beforeAll(async () => {
  engine({})
  dictation = await startDictation(SPEECH, { environment: { SPEECH_ENGINE_SCRIPT: scriptFile, MICROPHONE_SPEED: '3' } })
})
afterAll(async () => {
  await dictation?.stop()
  removeFolder(folder)
})
beforeEach(async () => {
  engine({ text: 'These words were spoken.' })
  // A press soon after the last test's would make a double press of the two.
  await pause(TIMING.DOUBLE_PRESS_DURATION)
  await dictation.window.focus()
  await dictation.window.clear()
})
afterEach(async () => {
  await press('keyup', DICTATION_KEY)
})

const press = (...steps: string[]) => dictation.display.run('xdotool', ...steps)
const tipState = async () => (await dictation.program.popup('recording-tip')).getAttribute('#tip', 'data-state')
const tipIs = (state: string) => until(`the tip to be ${state}`, async () => (await tipState()) === state)

test('speech becomes text where the cursor is, and a record with its recording', async () => {
  const { display, window } = dictation
  await display.run('sh', '-c', 'printf mine | xclip -selection clipboard > /dev/null 2>&1')
  await press('keydown', DICTATION_KEY)
  await tipIs('recording')
  await dictation.logged(/The recording has been played/)
  await press('keyup', DICTATION_KEY)
  await tipIs('thinking')
  const text = await until('the text', window.text)
  await tipIs('done')

  expect(text).toBe('These words were spoken.')
  const record = await newestRecord(dictation.program)
  expect(record).toMatchObject({ originalText: text, status: 'completed', mode: 'dictation' })
  expect(existsSync(record?.audioLocalPath ?? '')).toBe(true)
  await dictation.logged(/Text inserted/)
  expect(await display.copied()).toBe('mine')
})

test('a program that hangs keeps what was copied in it, and holds up no dictation', async () => {
  const { display, window } = dictation
  const copied = () => display.run('xclip', '-selection', 'clipboard', '-o').catch(() => '')
  const owner = spawn('xclip', ['-quiet', '-selection', 'clipboard', '-display', display.name], {
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  owner.stdin.end('mine')
  await until('the copy', async () => (await copied()) === 'mine')
  owner.kill('SIGSTOP')
  const began = Date.now()
  await dictation.speak()
  await until('the text', async () => (await window.text()) === 'These words were spoken.')
  expect(Date.now() - began).toBeLessThan(20_000)
  owner.kill('SIGCONT')
  expect(await copied()).toBe('mine')
  owner.kill()
})

test('a double press records without a held key, until the next press', async () => {
  const { window } = dictation
  pressTwice(dictation.display.name, DICTATION_KEY_CODE)
  await dictation.logged(/mode: hands-free/)
  await dictation.logged(/The recording has been played/)
  expect(await tipState()).toBe('recording')
  await press('key', DICTATION_KEY)
  await until('the text', async () => (await window.text()) === 'These words were spoken.')
})

test.each(['recording', 'thinking'])('Escape while %s ends it without a word', async (state) => {
  engineHolds('Never')
  pressTwice(dictation.display.name, DICTATION_KEY_CODE)
  await dictation.logged(/The recording has been played/)
  if (state === 'thinking') await press('key', DICTATION_KEY)
  await tipIs(state)
  await press('key', 'Escape')
  await dictation.logged(/Session cancelled: user/)
  writeFileSync(goOn, '')
  await pause(1000)
  expect(await dictation.window.text()).toBe('')
  expect((await newestRecord(dictation.program))?.originalText).not.toBe('Never')
})

test('a click on the tip ends a dictation, and leaves the keyboard where it was', async () => {
  pressTwice(dictation.display.name, DICTATION_KEY_CODE)
  await tipIs('recording')
  const tip = (await dictation.program.popup('recording-tip')).locator('#tip')
  const place = await tip.evaluate((panel) => {
    const { x, y, width, height } = panel.getBoundingClientRect()
    return [screenX + x + width / 2, screenY + y + height / 2].map((value) => String(Math.round(value)))
  })
  await press('mousemove', ...place, 'click', '1')
  await dictation.logged(/Session cancelled: user/)
  await dictation.display.type('typed')
  await until('the typed text', async () => (await dictation.window.text()) === 'typed')
})

test('Escape ends a dictation also while its key is held', async () => {
  await press('keydown', DICTATION_KEY)
  await tipIs('recording')
  await dictation.logged(/The recording has been played/)
  await press('key', 'Escape')
  await dictation.logged(/Session cancelled: user/)
  await press('keyup', DICTATION_KEY)
  await pause(1000)
  expect(await dictation.window.text()).toBe('')
})

test('Escape that closes a picker leaves the dictation alone', async () => {
  engineHolds('Still here.')
  await dictation.speak()
  await press('key', 'ctrl+shift+v')
  const picker = await dictation.program.popup('history-popup')
  await until('the picker', () => picker.locator('#picker.is-shown').count())
  await press('key', 'Escape')
  await until('the picker to close', async () => (await picker.locator('#picker.is-shown').count()) === 0)
  writeFileSync(goOn, '')
  // The text window has pasted at the same keys.
  await until('the text', async () => (await dictation.window.text()).endsWith('Still here.'))
})

test('when the engine dies, what was said is kept as a failed record, and the next dictation works', async () => {
  engine({ text: 'Lost?', faults: [{ path: '/transcribe', kind: 'crash', stays: true }] })
  await dictation.speak()
  await tipIs('error')
  const record = await until('the failed record', async () => {
    const newest = await newestRecord(dictation.program)
    return newest?.status === 'error' ? newest : undefined
  })
  expect(existsSync(record.audioLocalPath ?? '')).toBe(true)
  expect(await dictation.window.text()).toBe('')

  engine({ text: 'Back again.' })
  await dictation.speak()
  await until('the text', async () => (await dictation.window.text()) === 'Back again.')
})

test('what is dictated on a page of our own is offered, unless a field there takes it', async () => {
  const { main, popup } = dictation.program
  await dictation.display.activate('^Vyra Zared$')
  await dictation.speak()
  await (await popup('result-popup')).getByText('These words were spoken.').waitFor()
  await main.locator('nav').getByRole('button', { name: 'Records' }).click()
  const search = main.locator('input').first()
  await search.click()
  await dictation.speak()
  await until('the text', async () => (await search.inputValue()) === 'These words were spoken')
  await dictation.speak()
  await until(
    'both texts',
    async () => (await search.inputValue()) === 'These words were spoken These words were spoken',
  )
  // Alone, Escape would empty the field.
  engineHolds('Never')
  await dictation.speak()
  await press('key', 'Escape')
  await dictation.logged(/Session cancelled: user/)
  await pause(500)
  expect(await search.inputValue()).toBe('These words were spoken These words were spoken')
  await press('key', 'Escape')
  await until('the empty field', async () => (await search.inputValue()) === '')
})

test('text goes to the window that has the focus when it is ready', async () => {
  const { display, window } = dictation
  engineHolds('Only for the letter.')
  await dictation.speak()
  const other = await openTextWindow(display, 'Chat')
  await other.focus()
  writeFileSync(goOn, '')
  await until('the text', async () => (await other.text()) === 'Only for the letter.')
  expect(await window.text()).toBe('')
  await other.close()
})
