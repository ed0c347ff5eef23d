import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { kb, MouseButton, VK } from '../src/shared/keys/binding.ts'
import { DICTATION_KEY, DICTATION_KEY_CODE } from './support/dictation.ts'
import { type Display, until } from './support/display.ts'
import { pressTwice } from './support/double-press.ts'
import { isSuggested } from './support/suggestion.ts'
import { startWindowsSession, type WindowsSession } from './support/windows/session.ts'

let models: ModelServer
let session: WindowsSession
let display: Display
beforeAll(async () => {
  models = await startModelServer()
  models.planAlways('/api/generate', {
    reply({ text }) {
      if (!text.includes('<|turn>model')) return '없음'
      // A suggestion for words that are still being typed would soon go again.
      return text.includes('Please send the report') ? ' to the whole team.' : ''
    },
  })
  session = await startWindowsSession({
    language: 'ko',
    ollamaServerUrl: models.url,
    typoAutoCorrectUseModel: false,
    inputTelemetryEnabled: true,
    suggestionEnabled: true,
  })
  ;({ display } = session.machine)
  await session.machine.open('Notepad', 'notepad')
})
afterAll(async () => {
  await session?.stop()
  await models?.close()
})

test('slips and the wrong layout are mended under fast hands, and what is put back stays', async () => {
  const { machine, reads, logged } = session
  await display.type('I saw teh ')
  await reads('I saw the ')
  await machine.desk.fill('')
  await display.type('dl ghldmlsms dhsmf dlTdjdy ')
  await reads('이 회의는 오늘 있어요 ')
  await display.press('ctrl+a', 'Delete')
  await display.type('rkskek ')
  await reads('가나다 ')
  // Nobody takes back what they haven't seen yet.
  await pause(1500)
  await display.press(...Array(4).fill('BackSpace'))
  await display.type('rkskek ')
  await logged(/사용자가 되돌림/)
  await reads('rkskek ')
})

test('a suggestion goes in whole or word by word', async () => {
  const { machine, program, reads, set } = session
  await machine.desk.fill('')
  await display.type('Please send the report')
  await isSuggested(program, 'whole team')
  // Faster than they go in.
  await display.run('xdotool', 'key', '--delay', '5', 'ctrl+alt+space', 'ctrl+alt+space')
  await reads('Please send the report to the')
  await display.press('ctrl+alt+Return')
  await reads('Please send the report to the whole team.')
  await set({ suggestionEnabled: false })
})

test('a key, a chord, a double press and a mouse button start what they are set to', async () => {
  const { ask, engine, machine, logged, program, reads } = session
  engine({ text: 'Spoken.' })
  const empty = async () => {
    await machine.fill('Notepad', '')
    // Nobody empties a field without a key. Else the next text would follow the last one, as in editors that hide theirs.
    await display.press('BackSpace')
  }
  await empty()
  // Typing with AltGr isn't dictating.
  await machine.desk.altGr(300, VK.A)
  await logged(/AltGr .*취소/)
  await machine.desk.altGr(2500)
  await reads('Spoken.')
  await empty()

  pressTwice(display.name, DICTATION_KEY_CODE)
  await logged(/mode: hands-free/)
  await logged(/The recording has been played/)
  await display.press(DICTATION_KEY)
  await reads('Spoken.')

  const dictation = [
    kb(VK.F1 + 8),
    kb(VK.F1 + 7, { ctrl: true, shift: true }),
    { ...kb(MouseButton.Back), device: 'mouse' },
  ]
  await ask('keybinding.setBindings', { actionId: 'dictation', bindings: dictation })
  const holds = { keydown: 'keyup', mousedown: 'mouseup' }
  for (const [down, key] of [
    ['keydown', 'F9'],
    ['keydown', 'ctrl+shift+F8'],
    ['mousedown', '8'],
  ] as const) {
    await empty()
    await display.run('xdotool', down, key)
    await logged(/The recording has been played/)
    await display.run('xdotool', holds[down], key)
    await reads('Spoken.')
  }
  // Settings name them by what they write.
  expect(await ask('keybinding.getSigns')).toContainEqual([VK.Semicolon, ';'])
  await display.press('ctrl+shift+v')
  const picker = await program.popup('history-popup')
  await until('the picker', () => picker.locator('#picker.is-shown').count())
  await display.press('Escape')
  await until('the picker to close', async () => (await picker.locator('#picker.is-shown').count()) === 0)
})

test('a short press of an Alt key opens no menu, however late the program hears of it', async () => {
  const { ask, machine, logged, program, reads } = session
  await ask('keybinding.setBindings', { actionId: 'dictation', bindings: [kb(VK.AltLeft)] })
  await machine.fill('Notepad', '')
  process.kill(program.pid, 'SIGSTOP')
  await display.press('Alt_L')
  process.kill(program.pid, 'SIGCONT')
  await logged(/Accidental press/)
  await pause(500)
  await display.type('typed')
  await reads('typed')
})
