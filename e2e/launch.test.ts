import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { end, openDisplay, until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'

test('a start at login takes no key from whoever is typing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vyra-launch-'))
  const typed = join(folder, 'typed.txt')
  const display = await openDisplay()
  const terminal = spawn('xterm', ['-e', `stty -icanon; cat > ${typed}`], {
    env: { ...process.env, DISPLAY: display.name },
    stdio: 'ignore',
  })
  const search = () => display.run('xdotool', 'search', '--onlyvisible', '--class', 'xterm').catch(() => '')
  await display.run('xdotool', 'windowfocus', '--sync', await until('a terminal', search))
  await until('its shell', () => existsSync(typed))

  onTestFinished(async () => {
    await end(terminal)
    await display.stop()
    removeFolder(folder)
  })

  let isTyping = true
  let sent = ''
  const typing = (async () => {
    while (isTyping) {
      await display.type('0123456789')
      sent += '0123456789'
    }
  })()
  const program = await startProgram({ display, args: ['--autostart'], settings: { language: 'en' } })
  onTestFinished(async () => void (await program.stop()))
  await until('the main window', () => program.output().includes('shown without focus'))
  await display.findWindow('^Vyra Zared$')
  // As for somebody who was quicker than the system.
  expect(await program.startAgain('--autostart')).toBe(0)
  const enough = sent.length + 100
  await until('more typing', () => sent.length > enough)
  isTyping = false
  await typing
  await until('the typed text', () => readFileSync(typed, 'utf8').length >= sent.length).catch(() => {})
  expect(readFileSync(typed, 'utf8')).toBe(sent)
})

test('a start while the program still ends gives a new one', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-launch-'))
  const display = await openDisplay()
  onTestFinished(async () => {
    await display.stop()
    removeFolder(dataFolder)
  })
  const program = await startProgram({ display, dataFolder, settings: { language: 'en' } })
  await until('the end of its start', () => program.output().includes('Main window shown'))

  process.kill(program.pid)
  await until('its last steps', () => program.output().includes('[lifecycle]'))
  const starting = startProgram({ display, dataFolder })
  await program.stop()
  const next = await starting
  await display.findWindow('^Vyra Zared$')
  await next.stop()
})

test('a maximised window comes back maximised, and gets its own size back', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-launch-'))
  const display = await openDisplay('1400x900')
  onTestFinished(async () => {
    await display.stop()
    removeFolder(dataFolder)
  })
  const window = ['search', '--name', '^Vyra Zared$', 'getwindowgeometry', '--shell']
  // None is found until it is there.
  const width = async () => {
    const [, found] = /WIDTH=(\d+)/.exec(await display.run('xdotool', ...window).catch(() => '')) ?? []
    return Number(found)
  }
  const start = (settings?: Record<string, unknown>) => startProgram({ display, dataFolder, settings })
  const change = ({ main }: Program) => main.getByRole('button', { name: /^(Maximize|Restore)$/ }).click()

  const first = await start({ language: 'en' })
  await display.findWindow('^Vyra Zared$')
  const own = await width()
  expect(own).toBeLessThan(1400)
  await change(first)
  await until('the whole width', async () => (await width()) === 1400)
  await first.stop()

  const second = await start()
  await until('the whole width again', async () => (await width()) === 1400)
  await change(second)
  await until('its own width', async () => (await width()) === own)
  await second.stop()
})
