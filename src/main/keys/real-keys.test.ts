import { execFile, execFileSync } from 'node:child_process'
import { promisify } from 'node:util'
import { BrowserWindow } from 'electron'
import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { announcePower, messagesTo, pressShortcut, request, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { until } from '../../../e2e/support/display.ts'
import { openLastingDisplay } from '../../../e2e/support/lasting-display.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { kb, VK } from '../../shared/keys/binding.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { trackModifierKeys, waitForModifiersReleased } from '../system/key-state.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { getKeyBindingService } from './key-binding-service.ts'
import { registerKeyBindingHandlers } from './requests.ts'

/** The keyboard's own numbers: names would be looked up, and typed with made-up modifiers. */
const RIGHT_ALT = '108'
const LEFT_CTRL = '37'

const service = getKeyBindingService()
let events: KeyBindingTriggerEvent[] = []

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig()
  registerKeyBindingHandlers()
  events = []
  service.on('triggered', (event) => events.push(event))
})
afterEach(() => service.dispose())

const summary = () => events.map(({ actionId, type, isDoublePress }) => [actionId, type, isDoublePress].join(' '))
const heard = (count: number) => until(`${count} events`, () => events.length >= count || undefined, 5000)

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

  beforeAll(async () => {
    process.env.DISPLAY = await openLastingDisplay()
  })
  beforeEach(() => {
    service.loadFromConfig()
    service.start()
  })

  // A machine that is busy with all tests may hear the second press too late.
  test('hears a hold with its duration and its repeats as one press, and a second quick press', {
    retry: 2,
  }, async () => {
    await keys('keydown', RIGHT_ALT, 'sleep', '0.8', 'keyup', RIGHT_ALT)
    await heard(2)
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    const [pressed, released] = events
    expect(released?.durationMs).toBeGreaterThan(750)
    expect(released?.durationMs).toBeLessThan(3000)
    expect((released?.timestamp ?? 0) - (pressed?.timestamp ?? 0)).toBe(released?.durationMs)

    events = []
    await keys('key', RIGHT_ALT, 'sleep', '0.05', 'key', RIGHT_ALT)
    await heard(4)
    expect(summary().slice(2)).toEqual(['hands-free pressed true', 'hands-free released true'])
  })

  test('two slow presses that a standstill delivers at once are no double press', async () => {
    execFileSync('xdotool', ['key', RIGHT_ALT, 'sleep', '0.5', 'key', RIGHT_ALT])
    await heard(4)
    expect(summary()).not.toContain('hands-free pressed true')
  })

  test('takes a right Alt key that writes Hangul for the dictation key', async () => {
    await run('setxkbmap', ['-layout', 'kr', '-option', 'korean:ralt_hangul'])
    await keys('key', 'Hangul')
    await heard(2)
    await run('setxkbmap', ['-layout', 'us', '-option', ''])
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
  })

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

  test.each([
    ['gets another key', () => request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })],
    ['is switched off with all others', () => request('keybinding:setEnabled', { enabled: false })],
  ])('ends a hold whose action %s', async (_what, change) => {
    await keys('keydown', RIGHT_ALT)
    await heard(1)
    await change()
    await keys('keyup', RIGHT_ALT, 'sleep', '0.1')
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
  })

  test('takes the repeats of a key that is held while the shortcuts load anew for no press', async () => {
    await request('keybinding:setBindings', { actionId: 'dictation', bindings: [kb(VK.F1 + 8)] })
    await keys('keydown', 'F9')
    await heard(1)
    service.loadFromConfig()
    await keys('sleep', '0.8', 'keyup', 'F9', 'sleep', '0.1')
    expect(summary()).toEqual(['dictation pressed false', 'dictation released false'])
    await keys('key', 'F9')
    await heard(4)
  })

  test('fires nothing while a page records a shortcut, until the page ends or is gone', async () => {
    const window = new BrowserWindow()
    await request('keybinding:beginCapture', undefined, { window })
    await keys('key', 'ctrl+shift+v', 'keydown', RIGHT_ALT, 'sleep', '0.1')
    await request('keybinding:endCapture', undefined, { window })
    // Repeats of the key that was just recorded, then its release.
    await keys('sleep', '0.8', 'keyup', RIGHT_ALT, 'sleep', '0.1')
    expect(events).toEqual([])
    await request('keybinding:beginCapture', undefined, { window })
    window.destroy()
    await keys('key', RIGHT_ALT)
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
    expect(summary()).toEqual(['suggestion-accept pressed false'])

    events = []
    await keys('keydown', 'ctrl', 'keydown', 'alt', 'keydown', 'Return')
    await heard(1)
    await keys('sleep', '0.3')
    expect(pressShortcut('Control+Alt+Return')).toBe(true)
    await keys('sleep', '0.1', 'keyup', 'Return', 'keyup', 'alt', 'keyup', 'ctrl')
    await heard(2)
    expect(summary()).toEqual(['suggestion-accept pressed false', 'suggestion-accept released false'])
    configSet('suggestionEnabled', false)
    expect(pressShortcut('Control+Alt+Return')).toBe(false)
  })

  test('waits until the modifiers are let go, and not for ever', async () => {
    trackModifierKeys()
    await keys('keydown', LEFT_CTRL, 'sleep', '0.1')
    expect(await waitForModifiersReleased(30)).toBe(false)
    await keys('keyup', LEFT_CTRL, 'keydown', LEFT_CTRL, 'sleep', '0.1')
    const released = waitForModifiersReleased(5000)
    await keys('keyup', LEFT_CTRL)
    expect(await released).toBe(true)
  })
})
