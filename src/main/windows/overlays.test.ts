import { app, BrowserWindow } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  callsOf,
  finishLoading,
  messagesTo,
  moveCursor,
  resetDesktop,
  setDisplays,
} from '../../../desktop-stand-in/steering.ts'
import { createDefaultBindingMap, type KeyBindingMap } from '../../shared/keys/actions.ts'
import type { SuggestionOverlayContent } from '../../shared/popups/payloads.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'
import {
  endCaptionOverlayDrag,
  hideCaptionOverlay,
  initialCaptionOverlayBounds,
  resetCaptionOverlayPosition,
  sendToCaptionOverlay,
  setCaptionOverlayInteractive,
  showCaptionOverlay,
  startCaptionOverlayDrag,
} from './caption-overlay.ts'
import { hideSuggestionOverlay, showSuggestionOverlay, updateSuggestionOverlay } from './suggestion-overlay.ts'
import { heightOfContent, suggestionKeyHints } from './suggestion-panel.ts'

const content = (count: number, more: Partial<SuggestionOverlayContent> = {}): SuggestionOverlayContent => ({
  candidates: Array.from({ length: count }, (_, index) => ({ text: `${index}` })),
  activeIndex: 0,
  ...more,
})
const correction = { from: 'teh', to: 'the', edits: [] }
function onlyWindow(): BrowserWindow {
  const [window] = BrowserWindow.getAllWindows()
  if (!window) throw new Error('No overlay was opened')
  return window
}

beforeEach(() => {
  resetDesktop()
  app.on('window-all-closed', () => {})
  initInMemoryConfig()
  setDisplays({ workArea: { x: 0, y: 0, width: 1920, height: 1040 } })
})
afterEach(() => void vi.useRealTimers())

describe('suggestion overlay', () => {
  test.each([
    ['the second page', content(5, { activeIndex: 4 }), 162],
    ['an index beyond the end', content(5, { activeIndex: 9 }), 162],
    ['a correction', content(3, { correction }), 238],
    ['more than fits', content(3, { correction, warmingUp: true }), 238],
    ['generating', content(0, { generating: true }), 54],
    ['generating with a first piece', content(0, { generating: true, partialText: 'a' }), 98],
    ['a first piece alone', content(0, { partialText: 'a' }), 66],
    ['a notice', content(0, { notice: 'no-suggestion' }), 54],
  ])('is as high as its content: %s', (_, given, height) => {
    expect(heightOfContent(given)).toBe(height)
  })

  test('stays where it is and grows before, shrinks after the page hears of it', async () => {
    const events: string[] = []
    showSuggestionOverlay({
      ...content(0, { generating: true }),
      anchor: { x: 100, y: 900, width: 0, height: 20 },
      anchorKind: 'caret',
      appName: null,
    })
    const window = onlyWindow()
    await finishLoading(window)
    expect(window.getBounds()).toEqual({ x: 100, y: 840, width: 460, height: 54 })

    const { setBounds } = window
    window.setBounds = (bounds) => {
      events.push(`${bounds.height}`)
      setBounds.call(window, bounds)
    }
    const { webContents } = window
    const send = webContents.send.bind(webContents)
    webContents.send = (channel, ...values) => {
      events.push(channel)
      send(channel, ...values)
    }
    updateSuggestionOverlay(content(3))
    updateSuggestionOverlay(content(3, { activeIndex: 1 }))
    updateSuggestionOverlay(content(1))
    expect(events).toEqual(['208', 'suggestionPopup:update', 'suggestionPopup:update', 'suggestionPopup:update', '116'])
    expect(window.getBounds()).toEqual({ x: 100, y: 778, width: 460, height: 116 })
    hideSuggestionOverlay()
    updateSuggestionOverlay(content(3))
    expect(window.getBounds().height).toBe(116)
  })

  test.runIf(process.platform === 'linux').each([
    [1.5, 200],
    [2, 150],
    [2.5, 120],
  ])('lies at the caret on a desktop enlarged %d times', (scaleFactor, x) => {
    setDisplays({ workArea: { x: 0, y: 0, width: 1920, height: 1040 }, scaleFactor })
    showSuggestionOverlay({
      ...content(1),
      anchor: { x: 300, y: 300, width: 0, height: 30 },
      anchorKind: 'caret',
      appName: null,
    })
    expect(onlyWindow().getBounds().x).toBe(x)
  })

  test('names the keys that are really bound', () => {
    const defaults = createDefaultBindingMap()
    const hints = (more: Partial<KeyBindingMap>, platform: 'win32' | 'darwin' = 'win32', language = 'en') =>
      suggestionKeyHints({ ...defaults, ...more }, platform, getI18n(language).t)
    const accept = [{ device: 'keyboard', code: 13, ctrl: true, alt: false, shift: true, meta: false } as const]
    expect(hints({})).toEqual({ shared: 'Ctrl + Alt', move: '↑↓', accept: 'Enter', word: 'Space', close: 'Esc' })
    expect(hints({}, 'win32', 'de')).toMatchObject({ shared: 'Strg + Alt', word: 'Leertaste' })
    expect(hints({}, 'darwin')).toMatchObject({ shared: '⌃⌥', accept: '↩' })
    expect(hints({ 'suggestion-accept': accept })).toMatchObject({
      shared: null,
      move: 'Ctrl + Alt + ↑ / Ctrl + Alt + ↓',
      accept: 'Ctrl + Shift + Enter',
      word: 'Ctrl + Alt + Space',
    })
    expect(hints({ 'suggestion-prev': [], 'suggestion-next': [], 'suggestion-accept': [] })).toMatchObject({
      shared: null,
      move: null,
      accept: null,
    })
  })
})

describe('caption overlay', () => {
  test('returns to where it was dragged while that monitor is there', () => {
    const standard = { x: 192, y: 860, width: 1536, height: 140 }
    expect(initialCaptionOverlayBounds()).toEqual(standard)
    configSet('captionOverlayPosition', { x: -1500, y: 300 })
    expect(initialCaptionOverlayBounds()).toEqual(standard)
    setDisplays({ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }, { x: -1920, y: 0 })
    expect(initialCaptionOverlayBounds()).toEqual({ ...standard, x: -1500, y: 300 })
    showCaptionOverlay()
    expect(onlyWindow().getBounds()).toMatchObject({ x: -1500, y: 300 })
    setDisplays({ workArea: { x: 0, y: 0, width: 1920, height: 1040 } })
    expect(onlyWindow().getBounds()).toEqual(standard)
  })

  test('follows a drag, saves its end and lets clicks through again', () => {
    vi.useFakeTimers()
    showCaptionOverlay()
    const window = onlyWindow()
    setCaptionOverlayInteractive(true)
    moveCursor(200, 870)
    startCaptionOverlayDrag()
    setCaptionOverlayInteractive(false)
    expect(callsOf('BrowserWindow.setIgnoreMouseEvents', window).at(-1)).toEqual([false])
    moveCursor(300, 500)
    vi.advanceTimersByTime(16)
    hideCaptionOverlay()
    expect(configGet('captionOverlayPosition')).toEqual({ x: 292, y: 490 })
    expect(callsOf('BrowserWindow.setIgnoreMouseEvents', window).at(-1)).toEqual([true, { forward: true }])

    setCaptionOverlayInteractive(true)
    startCaptionOverlayDrag()
    endCaptionOverlayDrag()
    expect(callsOf('BrowserWindow.setIgnoreMouseEvents', window).at(-1)).toEqual([false])

    startCaptionOverlayDrag()
    moveCursor(0, 0)
    vi.advanceTimersByTime(30_100)
    moveCursor(900, 900)
    vi.advanceTimersByTime(100)
    expect(configGet('captionOverlayPosition')).toEqual({ x: -8, y: -10 })
    expect(callsOf('BrowserWindow.setIgnoreMouseEvents', window).at(-1)).toEqual([true, { forward: true }])
    endCaptionOverlayDrag()
    resetCaptionOverlayPosition()
    expect(configGet('captionOverlayPosition')).toBeNull()
    expect(window.getBounds()).toMatchObject({ x: 192, y: 860 })
  })

  test('brings its texts with the state alone', async () => {
    showCaptionOverlay()
    const window = onlyWindow()
    await finishLoading(window)
    sendToCaptionOverlay('caption:stateChanged', { state: 'starting' })
    sendToCaptionOverlay('caption:delta', { text: 'a', stable: '', isFinal: false })
    const [state, delta] = messagesTo(window).map(({ values }) => values[0])
    expect(state).toMatchObject({ state: 'starting', _i18n: { captionLoading: expect.any(String) } })
    expect(delta).toEqual({ text: 'a', stable: '', isFinal: false })
  })
})
