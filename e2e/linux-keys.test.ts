import { execFile, execFileSync } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { BrowserWindow } from 'electron'
import { afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { ipcMain } from '../desktop-stand-in/ipc.ts'
import { announcePower, messagesTo, pressShortcut, request } from '../desktop-stand-in/steering.ts'
import type { KeyBindingTriggerEvent } from '../src/main/keys/binding-trigger.ts'
import { getKeyBindingService } from '../src/main/keys/key-binding-service.ts'
import { keepMenusClosed } from '../src/main/keys/menu-keys.ts'
import { registerKeyBindingHandlers } from '../src/main/keys/requests.ts'
import { keepTypingMode } from '../src/main/keys/typing-mode.ts'
import { configSet, initInMemoryConfig } from '../src/main/settings/config-service.ts'
import {
  acquireGlobalInputHook,
  keysHeardUntil,
  onGlobalInput,
  tellOfInput,
} from '../src/main/system/global-input-hook.ts'
import { VK_TO_UIOHOOK } from '../src/main/system/key-codes.ts'
import { trackModifierKeys, waitForModifiersReleased } from '../src/main/system/key-state.ts'
import { ErrorCode } from '../src/shared/errors.ts'
import { kb, VK } from '../src/shared/keys/binding.ts'
import { until } from './support/display.ts'
import { pressTwice } from './support/double-press.ts'
import { openLastingDisplay } from './support/lasting-display.ts'

/** The keyboard's own numbers: names would be looked up, and typed with made-up modifiers. */
const RIGHT_ALT = '108'
const LEFT_CTRL = '37'

const service = getKeyBindingService()
let events: KeyBindingTriggerEvent[] = []

beforeEach(() => {
  ipcMain.removeAllHandlers()
  initInMemoryConfig()
  registerKeyBindingHandlers()
  events = []
  service.on('triggered', (event) => events.push(event))
})
afterEach(() => service.dispose())

const summary = () => events.map(({ actionId, type, isDoublePress }) => [actionId, type, isDoublePress].join(' '))
const heard = (count: number) => until(`${count} events`, () => events.length >= count || undefined)

describe('without a display', () => {
  test('goes on, and says that the shortcuts are off', async () => {
    const before = process.env.DISPLAY
    process.env.DISPLAY = ':65000'
    service.loadFromConfig()
    service.start()
    expect([service.isRunning, service.startError?.code]).toEqual([false, ErrorCode.HotkeyHookInitFailed])
    expect(await request('keybinding:isEnabled')).toEqual({ success: true, data: false })
    expect(await request('keybinding:setEnabled', { enabled: true })).toMatchObject({
      success: false,
      error: { code: ErrorCode.HotkeyHookInitFailed, message: expect.stringContaining('X display') },
    })
    process.env.DISPLAY = before
  })
})

describe('on a display', () => {
  const run = promisify(execFile)
  const keys = (...steps: string[]) => run('xdotool', steps)
  /** How often the hook has told of a key going down, repeats included, and up. */
  const hook = { downs: 0, ups: 0 }
  onGlobalInput('keydown', () => hook.downs++)
  onGlobalInput('keyup', () => hook.ups++)
  const repeated = async () => {
    const { downs } = hook
    await until('repeats of the held key', () => hook.downs > downs + 1)
  }
  /** Sends keys, and waits until the hook has told of as many presses and releases. */
  const hear = async (downs: number, ups: number, ...steps: string[]) => {
    const before = { ...hook }
    await keys(...steps)
    await until('the keys', () => hook.downs >= before.downs + downs && hook.ups >= before.ups + ups)
  }

  beforeAll(async () => {
    process.env.DISPLAY = await openLastingDisplay()
    const release = acquireGlobalInputHook()
    await until('the hook', async () => {
      await keys('key', 'F5')
      return hook.ups > 0 || undefined
    })
    return release
  })
  beforeEach(() => {
    service.loadFromConfig()
    service.start()
  })

  test('hears a hold with its duration and its repeats as one press, and a second quick press', async () => {
    // Here modifiers don't repeat.
    await request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8), kb(VK.AltRight)] })
    await keys('keydown', 'F9')
    await heard(1)
    await repeated()
    const heldFor = Date.now() - (events[0]?.timestamp ?? 0)
    await keys('keyup', 'F9')
    await heard(2)
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    const [pressed, released] = events
    expect(released?.durationMs).toBeGreaterThanOrEqual(heldFor)
    expect((released?.timestamp ?? 0) - (pressed?.timestamp ?? 0)).toBe(released?.durationMs)

    events = []
    pressTwice(process.env.DISPLAY ?? '', Number(RIGHT_ALT))
    await heard(4)
    expect(summary().slice(2)).toEqual(['hands-free pressed true', 'hands-free released true'])
  })

  test('a key that is told of late went down before those that nobody has told of', async () => {
    const noFlags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
    const now = performance.now()
    tellOfInput('keyup', { ...noFlags, keycode: 0, time: Number(process.hrtime.bigint() / 1_000_000n) - 500 })
    expect(Math.round((now - keysHeardUntil()) / 100)).toBe(5)
  })

  test('two slow presses that a standstill delivers at once are no double press', async () => {
    execFileSync('xdotool', ['key', RIGHT_ALT, 'sleep', '0.5', 'key', RIGHT_ALT])
    await heard(4)
    expect(summary()).not.toContain('hands-free pressed true')
  })

  test.each([
    ['Hangul', 'kr', 'korean:ralt_hangul'],
    ['ISO_Level3_Shift', 'de', ''],
    ['Alt_R', 'us,de', ''],
  ])('dictates by holding a right Alt key that is %s', async (key, layout, option) => {
    onTestFinished(async () => void (await run('setxkbmap', ['-layout', 'us', '-option', ''])))
    await run('setxkbmap', ['-layout', layout, '-option', option])
    const isForTyping = key !== 'Alt_R'
    await keys('keydown', RIGHT_ALT, 'key', 'q', 'keyup', RIGHT_ALT, 'sleep', '0.4', 'key', RIGHT_ALT)
    await keys('sleep', '0.4', 'keydown', RIGHT_ALT, 'key', 'super+c', 'sleep', '0.4', 'keyup', RIGHT_ALT)
    await keys('sleep', '0.4', 'keydown', RIGHT_ALT, 'sleep', '0.6', 'keyup', RIGHT_ALT)
    await heard(isForTyping ? 2 : 8)
    expect(summary().slice(-2)).toEqual(['dictation pressed false', 'dictation released false'])
    expect(events).toHaveLength(isForTyping ? 2 : 8)
  })

  test('a dictation’s key opens no menu, and gives the Korean typing mode back', async () => {
    keepMenusClosed(service)
    keepTypingMode(service)
    onTestFinished(async () => void (await run('setxkbmap', ['-layout', 'us', '-option', ''])))
    await run('setxkbmap', ['-layout', 'kr', '-option', 'korean:ralt_hangul'])
    await keys('key', 'F5', 'sleep', '0.6')
    const presses: number[] = []
    onTestFinished(onGlobalInput('keydown', ({ keycode }) => void presses.push(keycode)))
    await keys('keydown', RIGHT_ALT, 'sleep', '1.2', 'keyup', RIGHT_ALT)
    await until('another press of the same key', () => presses.length === 3)
    await hear(1, 1, 'key', 'F5')
    expect(presses).toEqual([VK.AltRight, 0, VK.AltRight, VK.F1 + 4].map((vk) => VK_TO_UIOHOOK.get(vk) ?? 0))
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
  })

  test.each(['ctrl+v', 'super+v', 'shift+Insert'])(
    'a dictation begins although %s pastes the last one',
    async (paste) => {
      onTestFinished(async () => void (await run('setxkbmap', ['-layout', 'us', '-option', ''])))
      await run('setxkbmap', ['-layout', 'kr', '-option', 'korean:ralt_hangul'])
      await keys('keydown', RIGHT_ALT, 'sleep', '0.1', 'key', paste, 'sleep', '0.5', 'keyup', RIGHT_ALT)
      await heard(2)
      expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    },
  )

  test('fires by the exact modifiers, and tells the windows no more than the action', async () => {
    const window = new BrowserWindow()
    await keys('key', 'v', 'key', 'ctrl+shift+v')
    await heard(2)
    await keys('keydown', LEFT_CTRL, 'key', RIGHT_ALT, 'keyup', LEFT_CTRL)
    await heard(4)
    expect(summary().map((event) => event.split(' ')[0])).toEqual([
      'history-popup',
      'history-popup',
      'command',
      'command',
    ])
    expect(messagesTo(window)[0]).toMatchObject({
      channel: 'keybinding:triggered',
      values: [{ actionId: 'history-popup', type: 'pressed', isDoublePress: false }],
    })
  })

  test('ends a hold when the screen locks, and hears the first press afterwards', async () => {
    await keys('keydown', RIGHT_ALT)
    await heard(1)
    announcePower('lock-screen')
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    await keys('keyup', RIGHT_ALT, 'key', RIGHT_ALT)
    await heard(4)
  })

  test('ends a hold when the process that hears the keys dies, and hears again soon', async () => {
    await keys('keydown', RIGHT_ALT)
    await heard(1)
    await run('pkill', ['-KILL', '-P', String(process.pid), '-f', 'desktop-input-process'])
    await heard(2)
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    await keys('keyup', RIGHT_ALT)
    await until('the new process', async () => {
      await keys('key', RIGHT_ALT)
      return events.length > 2 || undefined
    })
  })

  test.each([
    ['gets another key', () => request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })],
    ['is switched off with all others', () => request('keybinding:setEnabled', { enabled: false })],
  ])('ends a hold whose action %s', async (_what, change) => {
    await keys('keydown', RIGHT_ALT)
    await heard(1)
    onTestFinished(acquireGlobalInputHook())
    await change()
    await hear(0, 1, 'keyup', RIGHT_ALT)
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
  })

  test('takes the repeats of a key that is held while the shortcuts load anew for no press', async () => {
    await request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })
    await keys('keydown', 'F9')
    await heard(1)
    service.loadFromConfig()
    await repeated()
    await hear(0, 1, 'keyup', 'F9')
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    await keys('key', 'F9')
    await heard(4)
  })

  test('fires nothing while a page records a shortcut, until the page ends or is gone', async () => {
    await request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })
    const window = new BrowserWindow()
    await request('keybinding:beginCapture', undefined, { window })
    await hear(4, 3, 'key', 'ctrl+shift+v', 'keydown', 'F9')
    await request('keybinding:endCapture', undefined, { window })
    // Repeats of the key that was just recorded, then its release.
    await repeated()
    await hear(0, 1, 'keyup', 'F9')
    expect(events).toEqual([])
    await request('keybinding:beginCapture', undefined, { window })
    window.destroy()
    await keys('key', 'F9')
    await heard(2)
  })

  test('changes a shortcut at once, all or nothing', async () => {
    const set = (bindings: unknown) => request('keybinding:setBindings', { actionId: 'command', bindings })
    const before = (await request('keybinding:getMap')).data
    const refusals = [
      [[kb(VK.F1 + 8), kb(67, { ctrl: true })], ErrorCode.HotkeySystemReserved, { reason: 'system-reserved' }],
      [[kb(VK.AltRight)], ErrorCode.HotkeyConflict, { conflicts: ['dictation'] }],
      [[{ code: 1 }], ErrorCode.HotkeyRegistrationFailed],
      ['F9', ErrorCode.HotkeyRegistrationFailed],
    ]
    for (const [bindings, code, details] of refusals) {
      expect(await set(bindings)).toMatchObject({ success: false, error: { code, ...(details && { details }) } })
    }
    expect((await request('keybinding:getMap')).data).toEqual(before)
    expect(await set([kb(VK.F1 + 8), kb(VK.F1 + 8)])).toMatchObject({ success: true })
    await keys('key', 'F9')
    await heard(2)
    expect(events[0]).toMatchObject({ actionId: 'command', binding: kb(VK.F1 + 8) })
  })

  test('keeps the suggestion keys from applications while a suggestion shows, and misses no press', async () => {
    configSet('suggestionEnabled', true)
    service.setSuggestionCaptureActive(true)
    expect(pressShortcut('Control+Alt+Return')).toBe(true)
    await heard(1)
    // On a busy machine the hook tells of it after all.
    const late = { ctrlKey: true, altKey: true, shiftKey: false, metaKey: false, keycode: 28 }
    for (const name of ['keydown', 'keyup'] as const) {
      tellOfInput(name, { ...late, time: Number(process.hrtime.bigint() / 1_000_000n) - 500 })
    }
    expect(summary()).toEqual(['suggestion-accept pressed false'])

    events = []
    await keys('keydown', 'ctrl', 'keydown', 'alt', 'keydown', 'Return')
    await heard(1)
    await pause(300)
    expect(pressShortcut('Control+Alt+Return')).toBe(true)
    await pause(100)
    await keys('keyup', 'Return', 'keyup', 'alt', 'keyup', 'ctrl')
    await heard(2)
    expect(summary()).toEqual(['suggestion-accept pressed false', 'suggestion-accept released false'])
    configSet('suggestionEnabled', false)
    expect(pressShortcut('Control+Alt+Return')).toBe(false)
  })

  test('waits until the modifiers are let go, and not for ever', async () => {
    trackModifierKeys()
    await hear(1, 0, 'keydown', LEFT_CTRL)
    expect(await waitForModifiersReleased(30)).toBe(false)
    await hear(1, 1, 'keyup', LEFT_CTRL, 'keydown', LEFT_CTRL)
    const released = waitForModifiersReleased(60_000)
    await keys('keyup', LEFT_CTRL)
    expect(await released).toBe(true)
  })
})
