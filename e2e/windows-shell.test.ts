import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { kb, VK } from '../src/shared/keys/binding.ts'
import { until } from './support/display.ts'
import { startWindowsSession, type WindowsSession } from './support/windows/session.ts'

let session: WindowsSession
beforeAll(async () => {
  session = await startWindowsSession({ mainWindowSize: { width: 1000, height: 700, isMaximized: true } })
})
afterAll(() => session?.stop())

test('the main window comes back maximised, also from the tray', async () => {
  const { machine, program } = session
  const isMaximized = () => machine.desk.isMaximized('Vyra Zared')
  await program.startAgain()
  await until('the maximised window', isMaximized)
  await program.main.evaluate('desktopApi.window.close()')
  await until('its way to the tray', async () => !(await isMaximized()))
  await program.startAgain()
  await until('the maximised window', isMaximized)
  expect(await session.ask('config.get', { key: 'mainWindowSize' })).toMatchObject({ isMaximized: true })
})

test('a click on the recording tip calls the dictation off', async () => {
  const { machine, program, logged } = session
  const { display } = machine
  // A click while the Alt key is down belongs to the window manager.
  await session.ask('keybinding.setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })
  await display.run('xdotool', 'keydown', 'F9')
  const tip = await program.popup('recording-tip')
  await tip.locator('#tip[data-state=recording]').waitFor()
  const { x = 0, y = 0, width = 0, height = 0 } = (await tip.locator('#tip').boundingBox()) ?? {}
  const corner = (await tip.evaluate('[screenX, screenY]')) as [number, number]
  const middle = [corner[0] + x + width / 2, corner[1] + y + height / 2]
  await display.run('xdotool', 'mousemove', ...middle.map((place) => String(Math.round(place))), 'click', '1')
  await logged(/Session cancelled: user/)
  await display.run('xdotool', 'keyup', 'F9')
})

test('the end of the session closes the sound of a meeting', async () => {
  const { ask, machine, program } = session
  const { sessionId } = await ask<{ sessionId: string }>('meetingMode.startRecording')
  const sound = join(machine.home, 'AppData/Roaming/vyra-voice/meeting-audio', `${sessionId}.wav`)
  await until('a second of sound', () => (statSync(`${sound}.part`, { throwIfNoEntry: false })?.size ?? 0) > 32_000)
  await machine.desk.endSession('Vyra Zared')
  expect(existsSync(sound)).toBe(true)
  // With this code no update is installed, which would be broken off.
  expect(await program.stop()).toBe(1)
})
