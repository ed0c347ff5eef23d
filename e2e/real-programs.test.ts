import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { editLinuxField } from '../speech-engine/focus/linux-field.ts'
import { writeScript } from '../speech-engine/script.ts'
import { followDictations } from './support/dictation.ts'
import { until } from './support/display.ts'
import { ask } from './support/program.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'
import { isSuggested } from './support/suggestion.ts'
import { startTyping, type Typing } from './support/typing.ts'

/** The programs that people write in, each of which takes keys, pastes and questions in its own way. */
const OFFICE = '/usr/lib/libreoffice/program/soffice.bin'
const MOST_MEMORY_MB = 500
const LONG_WORDS = 'A long list of numbers'

const folder = mkdtempSync(join(tmpdir(), 'vyra-programs-'))
const scriptFile = join(folder, 'engine.json')
let typing: Typing
let models: ModelServer
let speak: () => Promise<void>
let command: () => Promise<void>

beforeAll(async () => {
  models = await startModelServer()
  models.planAlways('/api/generate', {
    reply({ text }) {
      if (text === LONG_WORDS) return 'Some numbers'
      return /Please send the report\s*$/.test(text) ? ' to the whole team.' : ''
    },
  })
  writeScript(scriptFile, {})
  typing = await startTyping(
    {
      language: 'ko',
      defaultLLMAction: 'none',
      inputTelemetryEnabled: true,
      suggestionEnabled: true,
      typoAutoCorrectUseModel: false,
      ollamaServerUrl: models.url,
    },
    { MICROPHONE_WAV: SPEECH, MICROPHONE_SPEED: '5', SPEECH_ENGINE_SCRIPT: scriptFile },
  )
  pretendSpeechModel(typing.program.dataFolder)
  ;({ speak, command } = followDictations(typing.program))
})
afterAll(async () => {
  await typing?.stop()
  await models?.close()
  rmSync(folder, { recursive: true, force: true })
})

async function logs(line: RegExp, work: () => Promise<unknown>): Promise<void> {
  const before = typing.program.output().length
  await work()
  await until(`${line}`, () => line.test(typing.program.output().slice(before)))
}

const dictate = (text: string) => {
  writeScript(scriptFile, { text })
  return logs(/Text inserted/, speak)
}

/** A new window's field can be read some time after the window is there. */
const hasField = (app: string) =>
  until(`a field of ${app}`, async () => {
    const before = typing.program.output().length
    await typing.display.press('End')
    await new Promise((resolve) => setTimeout(resolve, 500))
    return new RegExp(`edit=true .*app=${app} `, 'i').test(typing.program.output().slice(before))
  })

/** Does all that the product can do in a field, and answers what stands there then. */
async function writeAll({ correctsItself = false } = {}): Promise<string> {
  const { display, program } = typing
  const insertBy = (method: string) =>
    program.main.evaluate(`desktopApi.config.set({ key: 'insertMethod', value: '${method}' })`)
  await display.run('sh', '-c', 'printf mine | xclip -selection clipboard > /dev/null 2>&1')
  await dictate('안녕하세요, 5 € — 좋아요.')
  await display.type(' Next ')
  await insertBy('keyboard')
  await dictate('키보드 € — 끝.')
  await insertBy('clipboard')
  const typo = () => display.type(' This is teh ')
  await (correctsItself ? typo() : logs(/오타 교정 1건/, typo))
  await logs(/오타 교정 1건/, () => display.type('dkssudgktpdy '))
  expect(await display.copied()).toBe('mine')

  await display.type('Please send the report')
  await isSuggested(program, 'to the whole team.')
  await logs(/제안 수락: /, () => display.press('ctrl+alt+Return'))
  await display.type(' End')
  await until('the copied text', async () => {
    await display.press('ctrl+a', 'ctrl+c')
    return (await display.copied()) !== 'mine'
  })
  return display.copied()
}

const WRITTEN =
  '안녕하세요, 5 € — 좋아요. Next 키보드 € — 끝. This is the 안녕하세요 Please send the report to the whole team. End'

test('a dictated password is in no record, be it for a page that nobody has read yet or for a window of our own', async () => {
  const { desktop, display, program } = typing
  const field = '<input type=password autofocus>'
  // A browser looks only at its start whether somebody reads the screen.
  await until('the speech engine', () => program.output().includes('Sidecar 헬스체크 성공'))
  await desktop.openPage('Login', `<title>Login</title>${field}`)
  await dictate('The first secret')
  await program.main.evaluate(`document.body.insertAdjacentHTML('beforeend', '${field}')`)
  await display.activate('^Vyra Zared$')
  await program.main.locator('[type=password]').focus()
  await dictate('The second secret')
  await program.main.reload()
  await desktop.openPage('Letter', '<title>Letter</title><textarea autofocus></textarea>')
  await dictate('No secret')
  const texts = () =>
    ask<{ entries: { originalText: string }[] }>(program, 'history.getAll', { page: 0, pageSize: 50 }).then(
      ({ entries }) => entries.map(({ originalText }) => originalText),
    )
  await until('the record', async () => (await texts()).length > 0)
  expect(await texts()).toEqual(['No secret'])
})

test('everything arrives in Firefox', async () => {
  const page = join(folder, 'letter.html')
  writeFileSync(page, '<title>Letter</title><textarea autofocus rows=20 cols=80></textarea>')
  await typing.desktop.open(
    'Letter',
    'firefox-esr',
    '--no-remote',
    '--profile',
    mkdtempSync(join(folder, 'firefox-')),
    page,
  )
  await hasField('firefox\\S*')
  expect(await writeAll()).toBe(WRITTEN)
})

test('everything arrives in a Qt editor', async () => {
  const file = join(folder, 'letter.txt')
  writeFileSync(file, '')
  await typing.desktop.open('letter.txt', 'featherpad', '--standalone', file)
  await hasField('featherpad')
  expect(await writeAll()).toBe(WRITTEN)
})

test('everything arrives in LibreOffice, also in a spreadsheet that was left and entered again', async () => {
  const { desktop, display } = typing
  // Its first start ends after it has made its settings, and begins anew as another process.
  const environment = { ...process.env, ...desktop.environment }
  await promisify(execFile)('soffice', ['--headless', '--terminate_after_init'], { env: environment })
  const office = await desktop.open('LibreOffice Writer', OFFICE, '--writer', '--norestore', '--nologo')
  await hasField('libreoffice-writer')
  expect(await writeAll({ correctsItself: true })).toBe(WRITTEN)

  // What a correction selected that is given up, for the user types on.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', desktop.environment.DBUS_SESSION_BUS_ADDRESS)
  await display.press('ctrl+End')
  await until('a selected word', () => editLinuxField({ step: 'select', from: 'End' }))
  await editLinuxField({ step: 'unselect' })
  await display.type('s')
  await until('the whole word', () => editLinuxField({ step: 'await', to: 'Ends' }))

  const { pid: editor = 0 } = await desktop.openEditor()
  await display.type(LONG_WORDS)
  await display.press('ctrl+a')
  writeScript(scriptFile, { text: 'Make this shorter.' })
  await logs(/Text inserted/, async () => {
    // As on a busy machine.
    process.kill(editor, 'SIGSTOP')
    await command()
    setTimeout(() => process.kill(editor, 'SIGCONT'), 1000)
  })
  await display.press('ctrl+a', 'ctrl+c')
  expect(await display.copied()).toBe('Some numbers')

  // What came over a selection meanwhile isn't selected in its place.
  expect(await editLinuxField({ step: 'note selection' })).toBe(true)
  await display.type('F')
  await editLinuxField({ step: 'restore selection' })
  await display.type('ew')
  await until('all letters', () => editLinuxField({ step: 'await', to: 'Few' }))
  await desktop.open('LibreOffice Calc', OFFICE, '--calc', '--norestore', '--nologo')
  await display.type('1')
  await display.press('Return')
  await display.activate('letter-')
  await display.type('and more ')
  await display.activate('LibreOffice Calc')
  await hasField('libreoffice-calc')
  // What goes into a closed cell has no full stop, which would make a text of a number.
  expect(await writeAll({ correctsItself: true })).toBe(WRITTEN.replace('좋아요.', '좋아요'))
  const memory = Number(await display.run('ps', '-o', 'rss=', '-p', String(office.pid))) / 1024
  expect(memory).toBeLessThan(MOST_MEMORY_MB)
})
