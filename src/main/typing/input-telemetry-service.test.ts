import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyFocusSnapshot, type FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getDatabase, openForUser, openLocal } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { InputTelemetryService } from './input-telemetry-service.ts'

const desktop = vi.hoisted(() => ({
  app: 'Mousepad',
  hwnd: 1,
  listeners: new Map<string, Set<(event: unknown) => void>>(),
}))
vi.mock('../system/global-input-hook.ts', () => ({
  acquireGlobalInputHook: () => () => {},
  onGlobalInput(name: string, listener: (event: unknown) => void) {
    const listeners = desktop.listeners.get(name) ?? new Set()
    desktop.listeners.set(name, listeners.add(listener))
    return () => listeners.delete(listener)
  },
}))
vi.mock('../system/foreground-window.ts', () => ({
  getForegroundWindowInfo: () => ({
    hwnd: desktop.hwnd,
    processId: desktop.hwnd + 100,
    appName: desktop.app,
    title: 'Letter',
  }),
  getLastNativeInputTick: () => null,
  isForegroundKoreanIme: () => null,
}))

dataFolderPerTest()

const [SPACE, BACKSPACE, ENTER, LETTER_A, ESCAPE, DOWN] = [57, 14, 28, 30, 1, 57424]
let field: Partial<FocusSnapshot>
let observer: InputTelemetryService
let contexts: TypedContext[]

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 10) })
  initInMemoryConfig({ inputTelemetryEnabled: true, inputLearnTypedText: true })
  Object.assign(desktop, { app: 'Mousepad', hwnd: 1 })
  field = {}
  vi.spyOn(getUiaContextService(), 'getSnapshot').mockImplementation(async () => {
    const text = field.isPassword ? '' : (field.text ?? '')
    const base = { ...emptyFocusSnapshot('', steadyNow()), available: true, isEditable: true }
    return { ...base, textSource: 'value', caretOffset: text.length, ...field, text }
  })
  observer = new InputTelemetryService()
  contexts = []
  observer.on('typed-context', (context) => contexts.push(context))
  observer.start()
})
afterEach(() => {
  observer.dispose()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const send = (name: string, event: object) => {
  for (const listener of desktop.listeners.get(name) ?? []) listener(event)
}
const press = (keycode = LETTER_A, more = {}) => send('keydown', { keycode, ...more })
const rest = (ms = 3000) => vi.advanceTimersByTimeAsync(ms)
/** Key by key, with a breath after each word. */
async function type(text: string) {
  for (const character of text) {
    press(character === ' ' ? SPACE : LETTER_A)
    field = { ...field, text: (field.text ?? '') + character }
    await rest(character === ' ' ? 200 : 50)
  }
}
const column = (sql: string) => getDatabase().$client.prepare(sql).pluck().all()
const samples = () => column('SELECT text FROM typing_samples ORDER BY created_at')
const keystrokes = () => column('SELECT keystrokes FROM input_activity')

test.each([
  ['a letter', {}, [LETTER_A], [380, 700]],
  ['a blank', {}, [SPACE], [140, 380, 700]],
  ['a key that moves on', {}, [LETTER_A, ENTER], [380]],
  ['suggestions on', { suggestionEnabled: true }, [LETTER_A], [380, 780]],
  ['a short delay', { suggestionEnabled: true, suggestionTriggerDelayMs: 100 }, [LETTER_A], [380, 430, 700]],
  ['nothing wanted', { typoAutoCorrectEnabled: false, inputTelemetryEnabled: false }, [LETTER_A], []],
])('the field is read after %s', async (_case, settings, keys, moments) => {
  for (const [key, value] of Object.entries(settings)) configSet(key, value as never)
  observer.applyConfig()
  field = { text: 'long enough for a suggestion' }
  for (const key of keys) press(key)
  const pressedAt = Date.now()
  const read: number[] = []
  observer.on('typed-context', () => read.push(Date.now() - pressedAt))
  await rest(790)
  expect(read).toEqual(moments)
})

test('a sentence is learned once, from its first word on, and a sent one without its full stop', async () => {
  await type('The garden needs water.')
  await rest()
  await type(' Please call')
  await rest(400)
  press(ENTER)
  field = { text: '' }
  await rest()
  expect(samples()).toEqual(['The garden needs water.', 'Please call'])
  expect(contexts.at(-1)).toMatchObject({ prefix: '', typedRecently: false, editedSinceFocus: false, typedKeys: 35 })
})

test('who types without a pause has whole sentences learned', async () => {
  const sentences = [
    'The garden needs water',
    'Please call the neighbours',
    'We meet at the gate',
    'Bring the blue hose',
  ]
  await type(`${[...sentences, ...sentences].join('. ')}.`)
  await rest()
  expect(column('SELECT phrase FROM personal_phrases').sort()).toEqual(sentences.sort())
})

test('a sentence as long as a paste is learned whole, and its beginning is none to offer', async () => {
  const sentence = `Please bring ${'the blue hose and '.repeat(12)}the keys.`
  await type(sentence)
  await rest()
  expect(samples().join(' ')).toBe(sentence)
  expect(column("SELECT phrase FROM personal_phrases WHERE phrase LIKE 'Please%'")).toEqual([])
})

test.each(['เราจะไปที่', 'हिन्दी'])('after %j, which ends in a mark, a suggestion may follow', async (text) => {
  await type(text)
  await rest()
  expect(contexts.at(-1)?.caretReliable).toBe(true)
})

test('a busy editor that changes its title with the text is learned from the first word on', async () => {
  field = { windowTitle: 'Untitled', text: '' }
  press(ESCAPE)
  await rest()
  for (const key of 'The garden needs') press(key === ' ' ? SPACE : LETTER_A)
  field = { windowTitle: '*Untitled', text: 'The gar' }
  setTimeout(() => {
    field = { windowTitle: '*Untitled', text: 'The garden needs' }
  }, 500)
  await rest(1000)
  field.windowTitle = '*The garden'
  await type(' water.')
  await rest()
  expect(samples()).toEqual(['The garden needs water.'])
})

test('two new documents of the same name have nothing to do with each other', async () => {
  field = { processId: 101 }
  await type('The first one ends well.')
  await rest()
  Object.assign(desktop, { hwnd: 2 })
  field = { processId: 102 }
  await type('The other one is all.')
  await rest()
  expect(samples()).toEqual(['The first one ends well.', 'The other one is all.'])
})

test('old text of a field, pastes, passwords and terminals are not learned', async () => {
  field = { text: 'An old letter that lay there' }
  press(ESCAPE)
  await rest()
  field = { text: `${'Pasted from elsewhere. '.repeat(20)}` }
  press(LETTER_A, { ctrlKey: true })
  await rest()
  field = { controlName: 'Password', isPassword: true, text: 'hunter2 hunter2' }
  press()
  await rest()
  expect(contexts.at(-1)).toMatchObject({ isPassword: true, prefix: '', fullText: '', documentBefore: null })
  Object.assign(desktop, { app: 'XTerm', hwnd: 2 })
  field = { controlName: 'Terminal', textSource: 'text', text: '$ ' }
  await type('secret token here.')
  await rest()
  expect(contexts.at(-1)).toMatchObject({ prefix: 'secret token here.', terminalMode: true })
  expect(samples()).toEqual([])
})

test('private fields and numbers are not learned, however slowly somebody types them', async () => {
  await type('My card is 4929 1234')
  await rest()
  await type(' 5678 9012, please book the 25 chairs.')
  await rest()
  field = { controlName: 'User name' }
  await type('hongkildong')
  await rest()
  expect(contexts.at(-1)).toMatchObject({ isForCodes: true, prefix: '', fullText: '', documentBefore: null })
  field = { controlName: 'Reply' }
  await type('We need 25 chairs in 2026')
  await rest(400)
  press(ENTER)
  field = { ...field, text: '' }
  await rest()
  expect(samples()).toEqual(['We need 25 chairs in 2026'])
})

test.each([{ inputTelemetryEnabled: true }, { inputLearnTypedText: true }, { suggestionEnabled: true }])(
  'what was sent before the consent is forgotten: %o',
  async (consent) => {
    initInMemoryConfig({})
    observer.applyConfig()
    await type('A secret that I sent')
    await rest()
    field = { text: '' }
    press(ENTER)
    await rest()
    const sent = () => observer.listRecentWrites({ windowHandle: 1, appName: null, windowTitle: null })
    expect(sent()).toHaveLength(1)
    for (const [key, value] of Object.entries(consent)) configSet(key as 'suggestionEnabled', value)
    expect(sent()).toEqual([])
  },
)

test('nothing is read or counted in an excluded application', async () => {
  configSet('inputExcludedApps', ['MOUSEPAD.EXE'])
  const read = vi.mocked(getUiaContextService().getSnapshot)
  await type('My diary knows it all.')
  send('mousedown', { x: 1, y: 1, button: 1 })
  await rest(10_000)
  expect([read.mock.calls.length, keystrokes()]).toEqual([0, []])
})

test('what is typed during an exclusion isn’t learned after it either', async () => {
  await type('Dear diary.')
  await rest()
  configSet('inputExcludedApps', ['Mousepad'])
  await type(' Nobody may know this.')
  await rest()
  configSet('inputExcludedApps', [])
  await type(' Back to the garden.')
  await rest()
  expect(samples()).toEqual(['Dear diary.', 'Back to the garden.'])
})

test.each([
  ['Hello\n:) Good to hear\nSee you', undefined],
  ['Hello\n:wq', true],
  ['Hello\n-- INSERT --', true],
])('%j is a screen of Vim: %s', async (text, terminalMode) => {
  field = { text }
  press()
  await rest()
  expect(contexts.at(-1)?.terminalMode).toBe(terminalMode)
})

test('a field that still answers for the application left before isn’t read as the next one’s', async () => {
  Object.assign(desktop, { app: 'Diary', hwnd: 7 })
  configSet('inputExcludedApps', ['Diary'])
  press()
  await rest()
  Object.assign(desktop, { app: 'Mousepad', hwnd: 1 })
  field = { text: 'Nobody may know', processId: 107 }
  press()
  await rest()
  expect(contexts).toEqual([])
  field = { text: 'Hello', processId: 101 }
  press()
  await rest()
  expect(contexts.at(-1)?.prefix).toBe('Hello')
})

test('windows without a name are read as well', async () => {
  desktop.app = ''
  field = { text: 'Hello', processId: 101 }
  press()
  await rest()
  expect(contexts.at(-1)).toMatchObject({ appName: null, prefix: 'Hello' })
  // Another window of the same program may tell it.
  desktop.app = 'Mousepad'
  press()
  await rest()
  expect(contexts.at(-1)).toMatchObject({ appName: 'Mousepad', prefix: 'Hello' })
})

test('typing is read on after the computer’s clock was set back', async () => {
  send('mousedown', { x: 1, y: 1, button: 1 })
  vi.setSystemTime(Date.now() - 9 * 3_600_000)
  await type('Hello again')
  await rest()
  expect(contexts.at(-1)?.prefix).toBe('Hello again')
})

test.each([
  ['', 'I will ', 'send the numbers soon'],
  [', nor half of the word that it ends', 'I will se', 'nd the numbers soon'],
])('what the program writes is neither counted nor taken for typing%s', async (_case, typed, suggested) => {
  await type(typed)
  await rest(500)
  observer.expectProgrammaticInsert(suggested)
  observer.expectProgrammaticKeys(2)
  press(BACKSPACE)
  press(BACKSPACE)
  field = { text: typed + suggested }
  await rest(5000)
  expect(samples()).toEqual(['I will'])
  expect(column('SELECT backspaces FROM input_activity')).toEqual([0])
})

test('a mended sentence is learned as it was meant', async () => {
  await type('I think dkssudgktpdy ')
  observer.expectProgrammaticInsert('안녕하세요 ', { isMend: true })
  observer.expectProgrammaticKeys(2)
  press(BACKSPACE)
  press(BACKSPACE)
  field = { text: 'I think 안녕하세요 ' }
  await rest(500)
  await type('means hello.')
  await rest()
  expect(samples()).toEqual(['I think 안녕하세요 means hello.'])
})

test('a pause holds for what is dictated as well', () => {
  configSet('inputTelemetryPaused', true)
  observer.recordExternalText('send the numbers soon', { source: 'zared', appName: 'Mousepad' })
  expect(samples()).toEqual([])
})

test('a reading that the user has overtaken is dropped', async () => {
  vi.mocked(getUiaContextService().getSnapshot).mockImplementationOnce(async () => {
    press()
    return { ...emptyFocusSnapshot('', steadyNow()), available: true }
  })
  press()
  await rest(390)
  expect(contexts).toEqual([])
  await rest(390)
  expect(contexts).toHaveLength(1)
})

test('the last keys are read also when a busy program shows them long after', async () => {
  await type('I recieve')
  await rest()
  press(SPACE)
  await rest(690)
  expect(contexts.at(-1)).toMatchObject({ prefix: 'I recieve', isBehind: true })
  await rest(2000)
  field.text = 'I recieve '
  await rest(1000)
  expect(contexts.at(-1)).toMatchObject({ prefix: 'I recieve ', isBehind: false })
})

test('a field that loses its focus while a suggestion is chosen is read again later', async () => {
  observer.setSuggestionPresentationActive(true)
  await type('We meet')
  await rest()
  const known = contexts.length
  press(DOWN, { ctrlKey: true, altKey: true })
  field = { isEditable: false, text: '', textSource: 'none' }
  await rest(900)
  expect(contexts.slice(known)).toEqual([])
  await rest(900)
  expect(contexts.at(-1)).toMatchObject({ isEditable: false })
})

test('hours are summed, also over a write that fails', async () => {
  press()
  await rest(5000)
  getDatabase().$client.exec('ALTER TABLE input_activity RENAME TO away')
  press()
  await rest(5000)
  getDatabase().$client.exec('ALTER TABLE away RENAME TO input_activity')
  press()
  await rest(5000)
  expect(keystrokes()).toEqual([3])
  expect(observer.getSummary(0)).toMatchObject({
    days: 1,
    totals: { keystrokes: 3 },
    topApps: [{ appName: 'Mousepad' }],
  })
})

test('an account keeps what was typed under it, and the next one gets nothing of it', async () => {
  await type('Dear first account')
  openForUser('second')
  await rest(10_000)
  await type(' and something else.')
  await rest(10_000)
  expect([samples(), column('SELECT count(*) FROM phrase_edges')]).toEqual([['and something else.'], [0]])
  openLocal()
  expect([samples(), keystrokes()]).toEqual([['Dear first'], [18]])
})

test('a deleted sentence doesn’t come back with the next one', async () => {
  await type('The first plan was bad.')
  await rest()
  getDatabase().$client.exec(`INSERT INTO suggestions (id, prefix_text, suggestion_text, created_at)
    VALUES ('old', 'The first plan was bad. ', 'Another', 1), ('other', 'Hello ', 'there', 1)`)
  const [entry] = observer.listPhrases()
  expect(observer.deletePhrase(entry?.id ?? '')).toBe(true)
  expect(column('SELECT id FROM suggestions')).toEqual(['other'])
  await type(' The second plan is better.')
  await rest()
  expect(samples()).toEqual(['The second plan is better.'])
  expect(column('SELECT from_phrase || to_phrase FROM phrase_edges')).toEqual([])
})

test('withdrawing consent deletes everything, or says that it couldn’t and learns nothing more', async () => {
  await type('One thing led to another. ')
  await rest(5000)
  getDatabase().$client.exec(`CREATE TRIGGER full BEFORE DELETE ON personal_phrases
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`)
  expect(() => observer.setEnabled(false)).toThrow('disk is full')
  expect(observer.getState()).toMatchObject({ enabled: false, learnTypedText: false, running: true })
  expect(observer.getPrivacyReceipt().counts).toMatchObject({ activityBuckets: 1, typingSamples: 1 })
  getDatabase().$client.exec('DROP TRIGGER full')
  observer.clearAll()
  expect(Object.values(observer.getPrivacyReceipt().counts)).toEqual([0, 0, 0, 0])
})

test('a message sent with its last word is no sentence to offer, unless that was read', async () => {
  for (const [message, pause] of Object.entries({ 'See you at nine': 100, 'Bring the blue coat': 500 })) {
    await type(message)
    await rest(pause)
    press(ENTER)
    field = {}
    await rest()
  }
  expect(samples()).toEqual(['See you at', 'Bring the blue coat'])
  expect(column('SELECT phrase FROM personal_phrases')).toEqual(['Bring the blue coat'])
})

test('the settings propose to exclude the application that was typed in, not themselves', async () => {
  field = { isEditable: false, textSource: 'none' }
  await type('a b c ')
  await rest()
  Object.assign(desktop, { app: 'Vyra Zared', hwnd: 2 })
  send('mousedown', { x: 0, y: 0, button: 1 })
  expect(observer.getState()).toMatchObject({
    appName: 'Vyra Zared',
    exclusionRecommendation: { appName: 'Mousepad', reason: 'repeated-unreadable' },
  })
  configSet('inputExcludedApps', ['mousepad'])
  expect(observer.getState().exclusionRecommendation).toBeNull()
})

test('what is dictated into an excluded application or a terminal isn’t learned either', () => {
  vi.spyOn(getLlmGateway(), 'generate').mockRejectedValue(new Error('no model'))
  const dictate = (originalText: string) => getHistoryService().create({ originalText, duration: 1 })
  configSet('inputExcludedApps', ['Mousepad'])
  dictate('Only for my diary')
  desktop.app = 'XTerm'
  dictate('Remove the old files')
  desktop.app = 'Thunderbird'
  dictate('Greetings from the coast')
  expect(samples()).toEqual(['Greetings from the coast'])
})

test('a pause ends everything but keeps the consent', async () => {
  observer.setPaused(true)
  await type('Not for you. ')
  await rest()
  expect([contexts, samples()]).toEqual([[], []])
  expect(observer.getState()).toMatchObject({ enabled: true, paused: true, running: false })
  observer.setPaused(false)
  expect(observer.isRunning).toBe(true)
})

test('clicks, travel and the wheel are counted with consent', async () => {
  const click = (x: number) => send('mousedown', { x, y: 0, button: 1 })
  click(0)
  await rest(399)
  click(5)
  await rest(400)
  click(5)
  send('mouseup', { x: 0, y: 0 })
  for (const x of [1, 2, 12]) send('mousemove', { x, y: 0 })
  send('wheel', { rotation: -3 })
  send('wheel', { rotation: 0 })
  observer.flushNow()
  expect(observer.getSummary().totals).toMatchObject({
    clicks: 2,
    doubleClicks: 1,
    mouseDistancePx: 10,
    scrollTicks: 4,
  })
  configSet('inputTelemetryEnabled', false)
  observer.applyConfig()
  expect(desktop.listeners.get('mousemove')?.size).toBe(0)
})
