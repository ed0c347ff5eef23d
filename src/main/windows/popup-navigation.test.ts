import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { POPUP_IDLE_DISMISS_MS, POPUP_NAV_KEYS, PopupNavigationController } from './popup-navigation.ts'

function setUp({ held = [] as string[] } = {}) {
  const taken = new Map<string, () => void>()
  const events: string[] = []
  const picker = (kind: string) => {
    let visible = false
    return {
      show: vi.fn(() => {
        visible = true
        events.push(`show ${kind}`)
      }),
      hide: vi.fn(() => {
        visible = false
        events.push(`hide ${kind}`)
      }),
      isVisible: () => visible,
      sendKey: (key: string) => events.push(`${kind} ${key}`),
      containsPoint: ({ x }: { x: number }) => x < 100,
    }
  }
  const windows = { history: picker('history'), command: picker('command') }
  const insertText = vi.fn(async (_text: string) => {})
  const applyCommandSelection = vi.fn()
  const warn = vi.fn()
  const controller: PopupNavigationController = new PopupNavigationController({
    windows,
    pressEscape: () => void controller.close(),
    shortcuts: {
      register(accelerator, callback) {
        if (held.includes(accelerator)) return false
        taken.set(accelerator, callback)
        return true
      },
      unregister: (accelerator) => taken.delete(accelerator),
    },
    insertText,
    applyCommandSelection,
    warn,
  })
  const press = (accelerator: string) => taken.get(accelerator)?.()
  return { controller, windows, taken, events, press, insertText, applyCommandSelection, warn }
}

describe('PopupNavigationController', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test.each<[string, (desk: ReturnType<typeof setUp>) => void]>([
    ['a second press of the hotkey', ({ controller }) => controller.toggle('history')],
    ['a choice', ({ controller }) => controller.selectHistoryItem('text')],
    ['a dismissal by its page', ({ controller }) => controller.dismiss('history')],
    ['a click elsewhere', ({ controller }) => controller.handlePointerDown({ x: 500, y: 5 })],
    ['Escape', ({ press }) => press('Escape')],
    ['15 seconds without a key', () => vi.advanceTimersByTime(POPUP_IDLE_DISMISS_MS)],
    ['the end of the program', ({ controller }) => controller.dispose()],
    [
      'a key after it was hidden by other means',
      ({ windows, press }) => {
        windows.history.hide()
        press('Up')
      },
    ],
    [
      'a failure to show the other picker',
      ({ controller, windows }) => {
        windows.command.show.mockImplementation(() => {
          throw new Error('no database')
        })
        controller.toggle('command')
      },
    ],
  ])('gives every key back after %s', (_, leave) => {
    const desk = setUp()
    desk.controller.toggle('history')
    expect([...desk.taken.keys()]).toEqual(POPUP_NAV_KEYS.map(([accelerator]) => accelerator))
    leave(desk)
    expect([...desk.taken.keys()]).toEqual([])
    expect(desk.controller.owner).toBeUndefined()
  })

  test('keeps the picker open while keys come and for clicks inside it', () => {
    const { controller, events, press } = setUp()
    controller.toggle('history')
    for (let second = 0; second < 30; second += 10) {
      vi.advanceTimersByTime(10_000)
      press('Down')
    }
    controller.handlePointerDown({ x: 50, y: 5 })
    expect(events).toEqual(['show history', 'history ArrowDown', 'history ArrowDown', 'history ArrowDown'])
  })

  test('hands the keys over when the other picker opens', () => {
    const { controller, events, press, taken } = setUp()
    controller.toggle('history')
    vi.advanceTimersByTime(10_000)
    controller.toggle('command')
    press('3')
    controller.dismiss('history')
    vi.advanceTimersByTime(10_000)
    expect(controller.owner).toBe('command')
    expect(taken.size).toBe(POPUP_NAV_KEYS.length)
    expect(events).toEqual(['show history', 'hide history', 'show command', 'command 3', 'hide history'])
  })

  test('inserts a chosen entry once the picker has gone, and survives a failed insertion', async () => {
    const { controller, insertText, warn } = setUp()
    insertText.mockRejectedValueOnce(new Error('no window'))
    controller.show('history')
    controller.selectHistoryItem('안녕하세요')
    vi.advanceTimersByTime(199)
    expect(insertText).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(insertText).toHaveBeenCalledWith('안녕하세요')
    expect(warn).toHaveBeenCalledWith('History popup insert failed: no window')
  })

  test('works with the remaining keys when another program holds some', () => {
    const { controller, warn, press, events } = setUp({ held: ['Escape'] })
    controller.show('command')
    press('Return')
    expect(warn.mock.calls).toEqual([['Popup nav key not registered (held elsewhere): Escape']])
    expect(events).toContain('command Enter')
  })
})
