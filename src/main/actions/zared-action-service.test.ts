import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { needsConfirmation, toSendKeys } from './action-plan.ts'
import { ACTION_STEPS } from './action-steps.ts'
import { type ActionPorts, ZaredActionService } from './zared-action-service.ts'

test.each([
  ['ctrl+shift+esc', '^+{ESC}'],
  ['alt+tab', '%{TAB}'],
  ['Ctrl + C', '^c'],
  ['f16', '{F16}'],
  ['f17', null],
  ['win+d', null],
  ['constructor', null],
  [' + ', null],
])('the keys %j are sent as %j', (combination, sequence) => {
  expect(toSendKeys(combination)).toBe(sequence)
})

test.each([
  ['C:\\Users\\ann\\notes.txt', false],
  ['/home/ann/résumé.pdf', false],
  ['C:/Users/ann/scans/Page.JPEG', false],
  ['C:\\Users\\ann\\setup.EXE ', true],
  ['tool.appimage', true],
  ['launch.jnlp', true],
  ['macros.docm', true],
  ['tool', true],
  ['tool.exe::$DATA', true],
  ['tool.exe:notes.txt', true],
  ['tool.exe\0.txt', true],
  ['\\??\\UNC\\server\\notes.txt', true],
  ['run.bat.', true],
  ['\\\\server\\share\\notes.txt', true],
  ['//server/notes.txt', true],
  ['file://server/notes.txt', true],
])('opening %s asks first: %s', (path, asks) => {
  expect(needsConfirmation(path)).toBe(asks)
})

let answer: string
let agrees: boolean
const done: string[] = []
let service: ZaredActionService
const errors = vi.fn()
beforeEach(() => {
  done.length = 0
  agrees = false
  errors.mockClear()
  const step = (name: string) => async (target: string) => {
    if (target === 'broken') throw new Error('no such program')
    done.push(`${name} ${target}`)
  }
  service = new ZaredActionService({
    generate: vi.fn(async () => answer),
    confirm: async () => agrees,
    steps: Object.fromEntries(Object.keys(ACTION_STEPS).map((name) => [name, step(name)])) as ActionPorts['steps'],
  })
  service.on('error', errors)
  service.setEnabled(true)
})
const plan = (action: string, target: string, safe: unknown = true) => JSON.stringify({ action, target, safe })

test.each<[string, string, string[]]>([
  ['Please open Notepad!', 'not asked', ['open_app notepad']],
  ['음소거', 'not asked', ['keyboard_shortcut volumemute']],
  ['open notepads', `Sure: ${plan('open_app', 'notepads')} Done.`, ['open_app notepads']],
  ['list the files', plan('system_command', 'ls'), []],
  ['wipe it', plan('open_app', 'x', 'true'), []],
  ['open the tool', plan('open_file', 'tool.exe'), []],
])('"%s" does what it may without asking', async (text, reply, expected) => {
  answer = reply
  await service.execute(text)
  expect(done).toEqual(expected)
  expect(errors).not.toHaveBeenCalled()
  expect(service.getHistory()).toMatchObject([{ userText: text, executed: expected.length > 0 }])
})

test('a command runs when the user agrees, but never a destructive one', async () => {
  agrees = true
  for (const command of ['ls', 'DEL /q x', 'shutdown /s']) {
    answer = plan('system_command', command)
    await service.execute('do it')
  }
  expect(done).toEqual(['system_command ls'])
})

test.each([
  ['an unreadable answer', 'I cannot do that', 'Failed to parse action plan from LLM response'],
  ['two plans', plan('open_app', 'a') + plan('open_app', 'b'), 'Failed to parse action plan from LLM response'],
  ['a step that fails', plan('open_app', 'broken'), 'no such program'],
])('%s is reported once', async (_what, reply, message) => {
  answer = reply
  await service.execute('something')
  expect(errors).toHaveBeenCalledExactlyOnceWith({ message, userText: 'something' })
  expect(service.getHistory()).toEqual([])
})

test('does nothing while it is switched off', async () => {
  service.setEnabled(false)
  await service.execute('open chrome')
  expect([done, service.getHistory()]).toEqual([[], []])
})

test('a command that takes too long ends with everything that it started', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const started = join(mkdtempSync(join(tmpdir(), 'command-')), 'started')
  const child = `"${process.execPath}" -e "fs.writeFileSync(process.argv[1], String(process.pid)); setInterval(()=>{},9)"`
  const run = ACTION_STEPS.system_command(`${child} "${started}" && exit 1`)
  run.catch(() => {})
  // The file is there a moment before the number is in it, and 0 would mean this test's own processes.
  const pid = await vi.waitUntil(() => existsSync(started) && Number(readFileSync(started, 'utf8')), 60_000)
  vi.advanceTimersByTime(10_000)
  await expect(run).rejects.toThrow('timed out')
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 60_000)
})
