import { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { TypoReplacementPlan } from '../../shared/correction/replacement-plan.ts'
import { typedContext } from '../../shared/typing/test-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getDatabase, openLocal } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { type FieldEditor, setFieldEditor } from '../insertion/field-editor.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import type { LlmGenerateOptions } from '../language/types.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { getPersonalNgramIndex } from '../typing/personal-ngram-index.ts'
import { SuggestionService } from './suggestion-service.ts'

vi.mock('../system/global-input-hook.ts', () => ({ onGlobalInput: () => () => {}, tryAcquireGlobalInputHook() {} }))
vi.mock('../system/foreground-window.ts', () => ({
  getForegroundWindowInfo: () => null,
  isForegroundOutOfReach: () => false,
  closeForegroundMenu: () => false,
  getLastNativeInputTick: () => null,
}))
vi.mock('../system/key-state.ts', () => ({
  prepareModifiersForPaste: () => keysReleased,
  waitForModifiersReleased() {},
}))

dataFolderPerTest()

type Answer = string | 'hang' | Error
let answers: Answer[]
let asked: (LlmGenerateOptions & { prompt: string; cancelled?: boolean })[]
let inserted: string[]
let suggestions: SuggestionService
let cleared: string[]
/** The model takes a while to get into memory. */
let isLoading = false
let loadingMs = 5000
let keysReleased = Promise.resolve('released')

async function* generate(prompt: string, options: LlmGenerateOptions = {}) {
  if (prompt === 'hi') return isLoading && (await wait(loadingMs))
  const request: (typeof asked)[number] = { ...options, prompt }
  asked.push(request)
  options.signal?.addEventListener('abort', () => {
    request.cancelled = true
  })
  const answer = answers.shift() ?? ''
  if (answer === 'hang') await new Promise(() => {})
  if (answer instanceof Error) throw answer
  await wait(300)
  yield answer as string
}
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const pass = (ms = 1) => vi.advanceTimersByTimeAsync(ms)

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 10) })
  initInMemoryConfig({ suggestionEnabled: true, inputTelemetryEnabled: true, inputLearnTypedText: true })
  openLocal()
  answers = []
  asked = []
  isLoading = false
  loadingMs = 5000
  inserted = []
  cleared = []
  const local = getLocalLLMService()
  vi.spyOn(local, 'isAvailable').mockReturnValue(true)
  vi.spyOn(local, 'streamGenerate').mockImplementation(generate as never)
  const done = async (text: string) => {
    inserted.push(text)
    return { success: true, method: 'clipboard', textLength: text.length, durationMs: 1 } as never
  }
  const service = getTextInsertService()
  vi.spyOn(service, 'insertText').mockImplementation(done)
  vi.spyOn(service, 'replaceBeforeCaret').mockImplementation(async (count, text, _method, options) =>
    options?.canApply?.() === false ? ({ success: false } as never) : done(`⌫${count} ${text}`),
  )
  suggestions = new SuggestionService()
  suggestions.on('cleared', ({ reason }) => cleared.push(reason))
  suggestions.handleTypingContext(contextOf('Hi'))
  await pass()
})
afterEach(() => {
  suggestions.dispose()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const contextOf = (prefix: string, more: Partial<TypedContext> = {}) =>
  typedContext(prefix, {
    documentBefore: prefix,
    anchor: { x: 10, y: 10, width: 1, height: 20 },
    anchorKind: 'caret',
    windowTitle: 'Letter',
    idleMs: 780,
    capturedAt: steadyNow(),
    ...more,
  })
const read = (prefix: string, more?: Partial<TypedContext>) => suggestions.handleTypingContext(contextOf(prefix, more))
/** Keys that no reading has told of yet. */
function typeOn(prefix: string, more?: Partial<TypedContext>): void {
  const observer = getInputTelemetryService()
  vi.spyOn(observer, 'lastKeyAt', 'get').mockReturnValue(Date.now() + 1)
  vi.spyOn(observer, 'readField').mockImplementation(async () => contextOf(prefix, more))
}
const shown = () => suggestions.getState().candidates.map(({ text }) => text)
const rows = () =>
  getDatabase().$client.prepare('SELECT prefix_text, suggestion_text, candidate_count, accepted FROM suggestions').all()

test('a pause brings a placeholder, then one suggestion, then more until the model repeats itself', async () => {
  answers = [' to the team.', ' by email.', ' By Email', ' to the team.']
  read('Please send it', { idleMs: 380 })
  expect(suggestions.getState()).toMatchObject({ generating: true, visible: false, lastSkipReason: 'debounce' })
  expect(suggestions.isPresentationActive).toBe(false)
  read('Please send it')
  await pass(350)
  expect(shown()).toEqual(['to the team.'])
  await pass(2000)
  expect(shown()).toEqual(['to the team.', 'by email.'])
  expect(suggestions.getState()).toMatchObject({
    generating: false,
    requestsToday: 1,
    provenance: { mode: 'local-model' },
  })
  expect(asked.map(({ temperature }) => temperature)).toEqual([0.3, 1, 1, 1])
  expect(asked[0]).toMatchObject({ raw: true, maxTokens: 64, stop: ['<turn|>', '<|turn>'] })
  expect(asked[0]?.prompt).toMatch(/<\|turn>model\nPlease send it$/)
  expect(rows()).toEqual([
    { prefix_text: 'Please send it', suggestion_text: 'to the team.', candidate_count: 2, accepted: 0 },
  ])
  expect([suggestions.next().activeIndex, suggestions.next().activeIndex, suggestions.previous().activeIndex]).toEqual([
    1, 0, 1,
  ])

  read('Please send it now')
  expect([shown(), cleared]).toEqual([[], ['stale']])
})

test('a model sees no private field, and no private number wherever it stands', async () => {
  answers = [' to confirm.']
  read('', { isForCodes: true, documentBefore: null })
  read('Call me at 010-1234-5678')
  expect(await suggestions.requestNow()).toEqual({ ok: false, reason: 'password-field' })
  expect(asked).toEqual([])
  read('Call me at 010-1234-5678 tomorrow')
  await pass(2000)
  expect(asked[0]?.prompt).toMatch(/\nCall me at … tomorrow$/)
  expect(rows()).toMatchObject([{ prefix_text: 'Call me at … tomorrow', suggestion_text: 'to confirm.' }])
})

test('no model sees anything once the consent is withdrawn', async () => {
  configSet('inputTelemetryEnabled', false)
  suggestions.handleInputConsentChanged()
  read('Please send it')
  await pass(1000)
  expect([asked, suggestions.getState().enabled]).toEqual([[], false])
})

test('who types on is not disturbed by an answer to the old text, and pays nothing for it', async () => {
  answers = [' to the team.', ' at once.']
  read('Please send it')
  await pass(100)
  read('Please send it now', { idleMs: 100 })
  expect(asked[0]?.cancelled).toBe(true)
  expect(suggestions.getState().requestsToday).toBe(0)
  read('Please send it now')
  await pass(350)
  expect(shown()).toEqual(['at once.'])
})

test('that nothing came is off the screen when a dictation begins', async () => {
  answers = ['hang']
  read('Please send it')
  await pass(8100)
  expect(suggestions.getState().notice).toBe('no-suggestion')
  suggestions.dismiss('stale')
  expect(cleared).toEqual(['stale'])
})

test('a model that hangs, fails or invents shows nothing, and the next suggestion works', async () => {
  const reason = () => suggestions.getState().lastSkipReason
  answers = ['hang']
  read('Please send it')
  await pass(8100)
  expect([shown(), reason(), suggestions.getState().notice]).toEqual([[], 'generation-failed', 'no-suggestion'])
  await pass(1000)
  expect(cleared).toEqual(['generation-failed'])

  answers = [' by 17:45.', ' by 18:45.']
  read('Is there any news')
  expect(suggestions.getState().warmingUp).toBe(true)
  await pass()
  read('Is there any news')
  await pass(700)
  expect([asked.length, shown()]).toEqual([3, []])
  read('Is there any news')
  expect(reason()).toBe('unchanged')

  answers = [' to the team.']
  await pass(1500)
  read('Please send the letter')
  await pass(350)
  expect(shown()).toEqual(['to the team.'])
  for (const prefix of ['One more thing', 'And another one']) {
    await pass(1500)
    answers = [new Error('broken')]
    read(prefix)
    read(prefix)
    await pass()
  }
  expect(suggestions.getState().coolingDown).toBe(true)
  await pass(60_000)
  answers = [' to the team.']
  read('Please send the list')
  await pass(350)
  expect(shown()).toEqual(['to the team.'])
})

test('that the model is being loaded is said where the user waits, not where they write on', async () => {
  isLoading = true
  configSet('suggestionModelId', 'another')
  const { anchor } = contextOf('')
  read('Please send it')
  expect(suggestions.getState()).toMatchObject({ warmingUp: true, anchor })
  read('Please send it now', { idleMs: 100 })
  expect(suggestions.getState()).toMatchObject({ warmingUp: false, anchor: null })
  read('Please send it now')
  expect(suggestions.getState()).toMatchObject({ warmingUp: true, anchor })
  answers = ['now to the team.']
  await pass(2000)
  // The field is read again and again meanwhile.
  read('Please send it now', { typedRecently: false, idleMs: 8800 })
  await pass(3000)
  expect([suggestions.getState().warmingUp, suggestions.warmModel()]).toEqual([false, 'another'])
  await pass(350)
  expect(shown()).toEqual(['to the team.'])
})

test('a suggestion that was asked for waits for its model', async () => {
  isLoading = true
  loadingMs = 10_000
  configSet('suggestionModelId', 'another')
  read('Please send it', { idleMs: 100 })
  answers = ['it to the team.']
  const asking = suggestions.requestNow()
  await pass(12_000)
  expect([await asking, shown()]).toEqual([{ ok: true }, ['to the team.']])
})

test('who asks for a suggestion before writing anything is told why none comes', async () => {
  suggestions.handleInputConsentChanged()
  const reasons: (string | null)[] = []
  suggestions.on('state-changed', ({ lastSkipReason }) => reasons.push(lastSkipReason))
  await suggestions.requestNow()
  expect(reasons).toContain('not-editable')
})

test('who closes a suggestion has quiet for ten seconds', async () => {
  answers = [' to the team.', '', '', ' at once.']
  read('Please send it')
  await pass(1500)
  suggestions.dismiss()
  await pass(9000)
  read('Please send it now')
  expect(suggestions.getState()).toMatchObject({ generating: false, lastSkipReason: 'cooldown' })
  await pass(1000)
  read('Please send it now')
  expect(suggestions.getState().generating).toBe(true)
})

test('what is accepted goes in whole or word by word, and the keys stay taken until then', async () => {
  answers = [' to the team']
  read('Please send it ')
  await pass(1500)
  const accepting = suggestions.accept(undefined, { wordOnly: true })
  expect(suggestions.isOverlayOrCaptureActive).toBe(true)
  let captured = true
  suggestions.on('state-changed', () => {
    captured = suggestions.isOverlayOrCaptureActive
  })
  expect([await accepting, shown()]).toEqual([{ ok: true }, ['the team']])
  expect(await suggestions.accept(0)).toEqual({ ok: true })
  expect([inserted, captured]).toEqual([['to', ' the team'], false])
  expect(rows()).toMatchObject([{ accepted: 1 }])
  expect(await suggestions.accept()).toEqual({ ok: false, reason: 'already-visible' })
})

test('a better suggestion that comes while the keys are let go doesn’t take the place of the chosen one', async () => {
  getInputTelemetryService().recordExternalText('The report goes to the whole team.', { source: 'zared' })
  answers = [' by email.', ' to my whole team.']
  read('Please send the report')
  await pass(350)
  expect(shown()).toEqual(['by email.'])
  keysReleased = wait(400).then(() => 'released')
  const accepting = suggestions.accept()
  await pass(500)
  expect([await accepting, inserted]).toEqual([{ ok: true }, [' by email.']])
})

test.each<[string, number, string, FieldEditor?]>([
  ['in the same step', 0, '⌫7 receive it soon'],
  ['never over what was typed meanwhile', 1, ' it soon'],
  ['in front of what was typed meanwhile, where that waits', 1, '⌫7 receive it soon', {} as FieldEditor],
])('a typo is corrected %s', async (_case, keyAfterMs, expected, editor) => {
  setFieldEditor(editor ?? (null as never))
  onTestFinished(() => setFieldEditor(null as never))
  vi.spyOn(getTextInsertService(), 'keepUserWaiting').mockReturnValue(() => {})
  const plan: TypoReplacementPlan = {
    deleteCount: 7,
    originalText: 'recieve',
    insertText: 'receive',
    corrections: [{ start: 7, end: 14, from: 'recieve', to: 'receive', source: 'dictionary' }],
  }
  suggestions.setTypoProposer({ propose: async () => plan })
  answers = [' it soon']
  read('I will recieve')
  await pass(1500)
  expect(asked[0]?.prompt).toMatch(/I will receive$/)
  if (keyAfterMs) typeOn('I will recieve')
  await suggestions.accept()
  expect(inserted).toEqual([expected])
})

test.each<[string, string, Partial<TypedContext>, string[], string?]>([
  ['who typed on gets the rest', 'Tomorrow we need fresh ', {}, ['water today']],
  ['who selected everything keeps it', 'Tomorrow we need', { hasSelection: true }, [], 'selection-active'],
  ['who went elsewhere gets nothing there', 'Tomorrow', {}, [], 'stale'],
])('%s', async (_who, prefix, more, expected, reason) => {
  answers = [' fresh water today']
  read('Tomorrow we need')
  await pass(1500)
  typeOn(prefix, more)
  const accepting = suggestions.accept()
  await pass(2000)
  expect([await accepting, inserted]).toEqual([reason ? { ok: false, reason } : { ok: true }, expected])
})

test.each([
  ['that the field forgets for the shortcut is written again', 2000, '는 같이 가자'],
  ['that the field shows late is not', 100, ' 같이 가자'],
])('an open syllable %s', async (_case, shownAfterMs, expected) => {
  answers = [' 같이 가자']
  read('내일 저녁에 만나는', { isComposing: true })
  await pass(1500)
  const shownAt = Date.now() + shownAfterMs
  vi.spyOn(getInputTelemetryService(), 'readField').mockImplementation(async () =>
    contextOf(Date.now() < shownAt ? '내일 저녁에 만나' : '내일 저녁에 만나는'),
  )
  const accepting = suggestions.accept()
  await pass(1000)
  expect([await accepting, inserted]).toEqual([{ ok: true }, [expected]])
})

test('the word that a suggestion ends is learned whole', async () => {
  answers = ['er today']
  read('Tomorrow we need fresh wat')
  await pass(1500)
  await suggestions.accept()
  const learned = getDatabase().$client.prepare('SELECT phrase FROM personal_phrases').pluck().all()
  expect([inserted, learned]).toEqual([['er today'], ['water today']])
})

test('a blank that was on its way while the text was read isn’t written again', async () => {
  answers = [' fresh water today']
  read('Tomorrow we need', { isBehind: true })
  await pass(1500)
  vi.spyOn(getInputTelemetryService(), 'readField').mockResolvedValue(contextOf('Tomorrow we need '))
  await suggestions.accept()
  expect(inserted).toEqual(['fresh water today'])
})

test('who typed the first word and takes the next gets the second', async () => {
  answers = [' fresh water today']
  read('Tomorrow we need')
  await pass(1500)
  typeOn('Tomorrow we need fresh')
  const accepting = suggestions.accept(undefined, { wordOnly: true })
  await pass(2000)
  expect([await accepting, inserted, shown()]).toEqual([{ ok: true }, [' water'], ['today']])
})

test("a suggestion asked for in the program's own window is about what was written elsewhere, and stays", async () => {
  read('Dear friends', { idleMs: 100 })
  vi.spyOn(BrowserWindow, 'getFocusedWindow').mockReturnValue({} as BrowserWindow)
  const lookAtSettings = () => read('', { appName: 'vyra-voice', isEditable: false })
  lookAtSettings()
  await pass(60_000)
  answers = [' all of you']
  const asking = suggestions.requestNow()
  await pass(350)
  lookAtSettings()
  expect([await asking, shown()]).toEqual([{ ok: true }, ['all of you']])

  vi.mocked(BrowserWindow.getFocusedWindow).mockReturnValue(null)
  read('Dear friends', { idleMs: 100 })
  expect(shown()).toEqual(['all of you'])
  read('', { isEditable: false })
  expect(shown()).toEqual([])
})

test('what a terminal does not show is neither asked about nor kept', async () => {
  const secret = 'correct horse battery'
  read(secret, { appName: 'xterm', terminalMode: true })
  read(secret, { appName: 'xterm', terminalMode: true, fullText: 'Password:' })
  await pass(2000)
  expect([await suggestions.requestNow(), asked]).toEqual([{ ok: false, reason: 'caret-unknown' }, []])
})

test("the user's own habits answer at once, and also without a model", async () => {
  for (let times = 0; times < 3; times += 1) {
    getInputTelemetryService().recordExternalText('See you at the garden gate tomorrow.', { source: 'zared' })
  }
  getPersonalNgramIndex().model()
  await pass()
  answers = ['hang']
  read('We meet at the ')
  expect(suggestions.getState()).toMatchObject({
    candidates: [{ text: 'garden gate', source: 'personal' }],
    generating: true,
  })
  await pass(8100)
  expect(suggestions.getState()).toMatchObject({
    candidates: [{ text: 'garden gate' }],
    generating: false,
    targetTotal: 1,
  })

  suggestions.dismiss('stale')
  configSet('llmModelId', '')
  read('See you at the garden')
  expect(suggestions.getState()).toMatchObject({ provenance: { mode: 'local-memory' }, generating: false })
  expect(shown()).toContain('gate tomorrow')

  read('Nobody wrote this before')
  read('Nobody wrote this before')
  await pass()
  expect(suggestions.getState()).toMatchObject({
    lastSkipReason: 'model-unavailable',
    visible: false,
    warmingUp: false,
  })
})

test('earlier texts go on in the language that is being written', () => {
  vi.spyOn(getLocalLLMService(), 'isAvailable').mockReturnValue(false)
  getInputTelemetryService().recordExternalText('확인 부탁드립니다. Please tell the others.', { source: 'zared' })
  read('The work is done. ')
  expect(shown()).toEqual(['Please tell the others'])
})

test('a working day of typing stays within the limits', async () => {
  configSet('suggestionDailyBudget', 200)
  const minutes = new Map<number, number>()
  for (let pause = 0; pause < 3000; pause += 1) {
    const before = suggestions.getState().requestsToday
    answers = [` onward ${String.fromCharCode(97 + (pause % 26))}`]
    read(`Sentence number ${'abcdefghij'[pause % 10]}${'klmnopqrst'[Math.floor(pause / 10) % 10]}`)
    const minute = Math.floor(Date.now() / 60_000)
    minutes.set(minute, (minutes.get(minute) ?? 0) + suggestions.getState().requestsToday - before)
    await pass(1400)
  }
  expect(suggestions.getState().requestsToday).toBe(200)
  expect(Math.max(...minutes.values())).toBeLessThanOrEqual(40)
})

test('suggestions go on after the computer’s clock was set back', async () => {
  configSet('suggestionMaxRequestsPerMinute', 1)
  answers = [' to the team.']
  read('Please send it')
  await pass(2000)
  suggestions.dismiss('stale')
  vi.setSystemTime(Date.now() - 9 * 3_600_000)
  await pass(60_000)
  answers = [' by email.']
  read('Now answer the letter')
  await pass(2000)
  expect(shown()).toEqual(['by email.'])
})
