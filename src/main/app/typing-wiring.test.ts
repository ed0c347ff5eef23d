import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { ZaredSession } from '../../shared/dictation/session.ts'
import type { VyraError } from '../../shared/errors.ts'
import type { SuggestionState } from '../../shared/typing/suggestion-state.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypoCorrectionDeps, TypoCorrectionService } from '../correction/typo-correction-service.ts'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { getSuggestionService } from '../suggestions/suggestion-service.ts'
import type { HookKeyEvent } from '../system/desktop-input.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { initInputIntelligence } from './typing-wiring.ts'

const ESCAPE = 1
const keyListeners = vi.hoisted((): ((event: HookKeyEvent) => void)[] => [])
vi.mock('../system/global-input-hook.ts', () => ({
  keysHeardUntil: () => 0,
  acquireGlobalInputHook: () => () => {},
  tryAcquireGlobalInputHook: () => () => {},
  onGlobalInput(name: string, listener: (event: HookKeyEvent) => void) {
    if (name === 'keydown' || name === 'keyup') keyListeners.push(listener)
    return () => {}
  },
}))

const created = vi.hoisted(() => ({}) as { ports: TypoCorrectionDeps; service: TypoCorrectionService })
vi.mock('../correction/typo-correction-service.ts', async (importOriginal) => {
  const original = await importOriginal<typeof import('../correction/typo-correction-service.ts')>()
  const initTypoCorrectionService = (ports: TypoCorrectionDeps) =>
    Object.assign(created, { ports, service: original.initTypoCorrectionService(ports) }).service
  return { ...original, initTypoCorrectionService }
})

const observer = getInputTelemetryService()
const suggestions = getSuggestionService()
const context = { prefix: 'hello' } as TypedContext
const show = (value: boolean) =>
  Object.defineProperties(suggestions, {
    isPresentationActive: { value, configurable: true },
    isOverlayOrCaptureActive: { value, configurable: true },
  })

beforeAll(() => {
  initInMemoryConfig()
  initInputIntelligence()
})
afterEach(() => {
  show(false)
  vi.restoreAllMocks()
})

test('suggestions see a text only when correction has nothing to do with it', () => {
  const correct = vi.spyOn(created.service, 'handleTypingContext')
  const suggest = vi.spyOn(suggestions, 'handleTypingContext')
  for (const answer of ['correcting', 'checking'] as const) {
    correct.mockReturnValueOnce(answer)
    observer.emit('typed-context', context)
  }
  expect(suggest).not.toHaveBeenCalled()

  const settled = { ...context, inputRevision: observer.inputRevision }
  created.service.emit('settled', { context: settled })
  // The text has changed since.
  created.service.emit('settled', { context: { ...settled, inputRevision: -1 } })
  observer.emit('typed-context', context)
  expect(suggest.mock.calls).toEqual([[settled], [context]])
})

test('nothing is suggested to someone who dictates', () => {
  const dictation = getZaredModeService()
  const suggest = vi.spyOn(suggestions, 'handleTypingContext')
  const dismiss = vi.spyOn(suggestions, 'dismiss').mockReturnValue()
  show(true)
  dictation.emit('session-started', { session: {} as ZaredSession })
  expect(dismiss).toHaveBeenCalled()
  vi.spyOn(dictation, 'isActive', 'get').mockReturnValue(true)
  observer.emit('typed-context', context)
  expect(suggest).not.toHaveBeenCalled()
})

test('what is shown goes with a correction and with a plain Escape; nothing shown is left alone', () => {
  const dismiss = vi.spyOn(suggestions, 'dismiss')
  const correct = () => created.service.emit('corrected', { corrections: [], appName: null })
  const press = (modifiers: Partial<HookKeyEvent> = {}) => {
    for (const listener of keyListeners) listener({ keycode: ESCAPE, ...modifiers } as HookKeyEvent)
  }
  correct()
  press()
  show(true)
  press({ ctrlKey: true })
  expect(dismiss).not.toHaveBeenCalled()
  correct()
  press()
  expect(dismiss.mock.calls).toEqual([['stale'], ['dismissed']])
})

test('the suggestion keys are taken while there is something to choose, and act on their press', () => {
  const keys = getKeyBindingService()
  const capture = vi.spyOn(keys, 'setSuggestionCaptureActive')
  show(true)
  suggestions.emit('updated', {} as SuggestionState)
  show(false)
  suggestions.emit('cleared', { reason: 'dismissed' })
  expect(capture.mock.calls).toEqual([[true], [false]])

  const accept = vi.spyOn(suggestions, 'accept')
  const trigger = (type: 'pressed' | 'released') =>
    keys.emit('triggered', { actionId: 'suggestion-accept-word', type } as never)
  trigger('released')
  expect(accept).not.toHaveBeenCalled()
  trigger('pressed')
  expect(accept.mock.calls).toEqual([[undefined, { wordOnly: true }]])
})

test('what the program inserts is announced, and taken back when it fails', () => {
  const withdraw = vi.fn()
  const announce = vi.spyOn(observer, 'expectProgrammaticInsert').mockReturnValue(withdraw)
  getTextInsertService().emit('insert-started', { text: 'dictated', method: 'clipboard' })
  expect(announce.mock.calls).toEqual([['dictated']])
  expect(withdraw).not.toHaveBeenCalled()
  getTextInsertService().emit('insert-failed', { error: {} as VyraError, method: 'clipboard' })
  expect(withdraw).toHaveBeenCalled()
})

test.each(['keyboard', 'clipboard'] as const)('a correction comes by the set method, the %s', async (method) => {
  configSet('insertMethod', method)
  vi.spyOn(observer, 'currentTerminalPrefixLength').mockReturnValue(12)
  const replaced = vi.spyOn(observer, 'applyProgrammaticReplacement')
  const replace = vi.spyOn(getTextInsertService(), 'replaceBeforeCaret')
  replace.mockImplementation(async (_count, text, usedMethod, options) => {
    expect(usedMethod).toBe(method)
    options?.beforeApply?.(5)
    return { success: true, method: usedMethod ?? 'clipboard', textLength: text.length, durationMs: 1 }
  })

  const beforeApply = vi.fn()
  expect(await created.ports.replaceBeforeCaret(3, 'the', { commitComposition: true, beforeApply })).toBe(true)
  expect(beforeApply.mock.calls).toEqual([[5]])
  expect(replaced.mock.calls).toEqual([[3, 'the', 12]])

  replace.mockResolvedValue({ success: false, method, textLength: 0, durationMs: 0 })
  expect(await created.ports.replaceBeforeCaret(3, 'the')).toBe(false)
  expect(replaced).toHaveBeenCalledTimes(1)
})
