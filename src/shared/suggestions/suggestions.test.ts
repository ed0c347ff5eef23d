// biome-ignore-all lint/suspicious/noThenProperty: a step says what to do then, and nobody awaits it
import { describe, expect, test } from 'vitest'
import type { TypedContext } from '../typing/typed-context.ts'
import { rerankFilledCandidates } from './candidate-list.ts'
import { type ContinuationOptions, extractContinuation, normalizeSuggestionText } from './candidate-text.ts'
import { alignCorrectionToPrefix } from './correction.ts'
import { analyzeDocumentContext, extractDocumentFacts, findUnsupportedFacts } from './facts.ts'
import { joinSuggestion, splitFirstWord } from './joining.ts'
import { buildLocalSuggestionCandidateEntries } from './local-candidates.ts'
import { selectPhraseHints } from './phrase-hints.ts'
import {
  decideSuggestion,
  decideSuggestionStep,
  isAddressInput,
  matchesSessionPrefix,
  normalizeSuggestionPolicyConfig,
  type SuggestionPolicyInput,
} from './policy.ts'
import { resolveTerminalTypingContext } from './terminal-line.ts'

describe('facts', () => {
  test('the nearest to the caret first, and the longer form of each', () => {
    const text =
      '김민수 팀장이 3월 5일(목) 오후 3시에 12,000원을 냈다. 김민수 팀장님께 "새 예산"을 v2.10.3 으로 보낸다.'
    expect(extractDocumentFacts(text)).toEqual([
      'v2.10.3',
      '"새 예산"',
      '김민수 팀장님',
      '12,000원',
      '오후 3시',
      '3월 5일(목)',
    ])
    const header = '참석자: 김민수 팀장, 이영희 대리'
    expect(extractDocumentFacts(`${header}\n${header}\n이영희 대리와 김민수 팀장`)).toEqual([header, '이영희 대리'])
    expect(extractDocumentFacts('OK, see README at 10:30 PM, GitHub')).toEqual(['GitHub', '10:30 PM', 'README'])
  })

  test.each([
    ['오후 3시에 만나요', '회의는 오후3시', []],
    ['내일 5시에 봐요', '내일 봐요', ['5']],
    ['20,000원을 보냈어요', '돈을 보냈어요', ['20,000원']],
    ['참석자: 김민수', '회의록', []],
    ['plan B works', 'the plan', ['B']],
    ['im Büro in Köln', 'Wir treffen uns', []],
    ['I will', 'Thanks for yesterday', []],
  ])('"%s" after "%s" invents %j', (candidate, source, invented) => {
    expect(findUnsupportedFacts(candidate, source)).toEqual(invented)
  })

  test('a long document shows how it began', () => {
    const opening = 'The garden plan. It has three parts. '
    expect(analyzeDocumentContext(opening + 'x'.repeat(1200), 1200).opening).toBe('')
    expect(analyzeDocumentContext(opening + 'y '.repeat(700), 1200).opening).toBe(
      'The garden plan. It has three parts.',
    )
  })
})

describe('what a model wrote', () => {
  const extract = (raw: string, more: Partial<ContinuationOptions> = {}) => {
    const found = extractContinuation(raw, { mode: 'complete-sentence', prefill: 'Please send the rep', ...more })
    return found && `${found.joint}: ${found.text}`
  }
  const next = { mode: 'next-sentence', prefill: 'It is done.' } as const
  test.each([
    ['ort today. Thanks.', {}, 'attach: ort today.'],
    [' to me', {}, 'separate: to me'],
    [' to me.<|eot_id|>User: Thanks!', {}, 'separate: to me.'],
    ['Please send the rep to me', {}, 'separate: to me'],
    ["I'm sorry, but I can't help with that.", {}, null],
    ['Sure! Here it is: report', {}, null],
    [' to [Name of the client].', {}, null],
    ['\nAnother line', {}, null],
    ['ort', { wordFinished: true }, null],
    ['Please send the report', {}, 'attach: ort'],
    [' We will meet at noon.', { prefill: 'Hi Bob. We will' }, 'separate: meet at noon.'],
    [' forward to seeing you.', { prefill: 'Hi Bob. I look forward to' }, 'separate: seeing you.'],
    [' that that is so.', { prefill: 'I know that' }, 'separate: that that is so.'],
    ['[현재 앱] 안녕', {}, null],
    ['<turn|>**ort** 😀', {}, 'attach: ort'],
    ['!', {}, null],
    [' 3. Januar zurück.', { prefill: 'Ich komme am' }, 'separate: 3. Januar zurück.'],
    ['\n\n- Next one\nand more', next, 'separate: Next one'],
    ['\n- Next one', { ...next, prefill: '- First one.' }, 'separate: - Next one'],
    [" Here's the corrected version:", next, null],
    [' all is well."', next, 'separate: all is well.'],
    ['All was well!', { ...next, writtenSentences: ['all was well'] }, null],
  ])('%j with %j goes on as %j', (raw, options, expected) => {
    expect(extract(raw, options)).toBe(expected)
  })

  test('is cut at a word where one is near', () => {
    expect(normalizeSuggestionText(`${'a'.repeat(120)} ${'b'.repeat(80)}`)).toBe('a'.repeat(120))
    expect(normalizeSuggestionText(`${'a'.repeat(50)} ${'b'.repeat(150)}`)).toHaveLength(160)
  })
})

test('what the user wrote before goes on where it fits', () => {
  const entries = (prefix: string, phraseHints: string[], limit = 3, continuationHints = [' to everyone']) =>
    buildLocalSuggestionCandidateEntries(prefix, { continuationHints, relatedHints: [], phraseHints }, limit).map(
      ({ text, attachToPrefix }) => `${attachToPrefix ? '+' : ''}${text}`,
    )
  expect(entries('send the rep', ['the report is done', 'Good night'])).toEqual(['to everyone', '+ort is done'])
  expect(entries('send the rep ', ['the report is done'])).toEqual(['to everyone'])
  expect(entries('It is done.', ['Good night'])).toEqual(['to everyone', 'Good night'])
  expect(entries('Good night. It is done.', ['Good night'])).toEqual(['to everyone'])
  expect(entries('It is done.', ['Good night'], 0)).toEqual([])
  expect(entries('I go to the', ['He said so'], 3, ['ater tonight'])).toEqual(['+ater tonight'])
  expect(entries('I go to the ', [], 3, ['ater tonight'])).toEqual([])
})

test.each([
  ['Done.', 'Next', ' Next'],
  ['회의', '시작', ' 시작'],
  ['(', 'so', 'so'],
  ['so', ', then', ', then'],
  ['会議', 'です', 'です'],
  ['so ', 'then', 'then'],
  ['nice 😀', 'day', ' day'],
  ['Sie sagte: „', 'Ja', 'Ja'],
  ['„Ja“', 'sagte sie', ' sagte sie'],
])('"%s" and "%s" join with "%s"', (before, candidate, expected) => {
  expect(joinSuggestion(before, candidate)).toBe(expected)
  expect(joinSuggestion(before, candidate, 'attach')).toBe(candidate)
})

test('the first word takes its punctuation along', () => {
  expect(splitFirstWord(' well, then go')).toEqual({ word: 'well,', rest: 'then go' })
  expect(splitFirstWord('well')).toEqual({ word: 'well', rest: '' })
})

test('a correction follows a blank typed behind it, not another word', () => {
  const correction = { from: 'recieve', to: 'receive', edits: [] }
  expect(alignCorrectionToPrefix('I recieve ', correction)).toMatchObject({ from: 'recieve ', to: 'receive ' })
  expect(alignCorrectionToPrefix('I recieve it', correction)).toBeNull()
  expect(alignCorrectionToPrefix('I recieve\n', correction)).toBeNull()
})

test('clearly better suggestions move up, the instant one stays first', () => {
  const candidates = ['quick', 'first idea', 'second idea', 'see you Monday'].map((text, rank) => ({
    text,
    rank,
    ...(rank === 0 && { source: 'personal' as const }),
  }))
  const order = (hints: string[]) =>
    rerankFilledCandidates(candidates, 'see you Monday', { prefix: '', continuationHints: hints }).map(
      ({ text }) => text,
    )
  expect(order(['see you Monday then'])).toEqual(['quick', 'see you Monday', 'first idea', 'second idea'])
  expect(order([])).toEqual(candidates.map(({ text }) => text))
})

test('phrases are chosen by use, age, application and what the text is about', () => {
  const now = Date.now()
  const phrase = (text: string, count: number, days = 0, appName: string | null = null) => {
    const at = now - days * 86_400_000
    return { id: text, phrase: text, count, source: 'typed' as const, appName, lastUsedAt: at, createdAt: at }
  }
  const phrases = [phrase('budget draft', 1), phrase('good night', 8), phrase('old habit', 8, 90)]
  expect(selectPhraseHints(phrases, '', 2.7, { now })).toEqual(['good night', 'budget draft'])
  expect(selectPhraseHints(phrases, '', 5, { now, relevanceTerms: new Set(['budget']) })).toEqual(['budget draft'])
  expect(selectPhraseHints(phrases, 'Good night', 5, { now })).not.toContain('good night')
  const ofMail = phrase('Kind regards', 4, 0, 'Mail')
  expect(selectPhraseHints([...phrases, ofMail], '', 1, { now })).toEqual(['good night'])
  expect(selectPhraseHints([...phrases, ofMail], '', 1, { now, appName: 'Mail' })).toEqual(['Kind regards'])
})

describe('whether to ask', () => {
  const ready: SuggestionPolicyInput = {
    enabled: true,
    modelAvailable: true,
    overlayVisible: false,
    composing: false,
    hasSelection: false,
    isPassword: false,
    isEditable: true,
    appName: 'mousepad',
    editedSinceFocus: true,
    typedRecently: true,
    prefix: 'Please send ',
    caretReliable: true,
    idleMs: 780,
    sinceLastRequestMs: 5000,
    requestsThisMinute: 0,
    requestsToday: 0,
    minIntervalMs: 1200,
    ...normalizeSuggestionPolicyConfig({ excludedApps: ['notes'] }),
  }
  test.each([
    [{}, 'request'],
    [{ enabled: false, isPassword: true }, 'clear disabled'],
    [{ isPassword: true, appName: 'Notes.exe' }, 'clear password-field'],
    [{ appName: 'Notes.exe' }, 'clear excluded-app'],
    [{ typedRecently: false }, 'clear not-typing'],
    [{ typedRecently: false, overlayVisible: true }, 'skip already-visible'],
    [{ prefix: '  ' }, 'clear empty-prefix'],
    [{ prefix: 'see https://a.b/c' }, 'clear address-input'],
    [{ prefix: 'Please ' }, 'clear prefix-too-short'],
    [{ idleMs: 599 }, 'skip debounce'],
    [{ idleMs: 719, composing: true }, 'skip composing'],
    [{ idleMs: 720, composing: true }, 'request'],
    [{ modelAvailable: false }, 'skip model-unavailable'],
    [{ sinceLastRequestMs: 1199 }, 'skip rate-limited'],
    [{ requestsThisMinute: 20 }, 'skip rate-limited'],
    [{ requestsToday: 500 }, 'skip budget-exhausted'],
  ])('%j: %s', (change, expected) => {
    const decision = decideSuggestion({ ...ready, ...change })
    expect(decision.action === 'request' ? 'request' : `${decision.action} ${decision.reason}`).toBe(expected)
  })

  test.each([
    [{}, { action: 'generate', prefix: 'Please send' }],
    [{ sessionVisible: true, sessionPrefix: 'Please' }, { action: 'end-session' }],
    [{ coolingDown: true }, { reason: 'cooldown', tryLocalMemory: true, then: 'dismiss' }],
    [{ userDismissedQuiet: true }, { reason: 'cooldown', tryLocalMemory: false, then: 'record' }],
    [{ modelWarm: false }, { reason: 'model-unavailable', then: 'warm-up' }],
    [
      { modelWarm: false, warmUpBackoff: true },
      { reason: 'generation-failed', then: 'record' },
    ],
    [{ policy: { ...ready, idleMs: 1 }, lastRequestedPrefix: 'Please send' }, { reason: 'unchanged' }],
    [{ policy: { ...ready, modelAvailable: false }, modelStarting: true }, { then: 'show-warming' }],
  ])('%j: %j', (change, expected) => {
    const state = {
      policy: ready,
      sessionVisible: false,
      sessionPrefix: '',
      coolingDown: false,
      userDismissedQuiet: false,
      lastRequestedPrefix: '',
      modelWarm: true,
      warmUpBackoff: false,
      modelStarting: false,
    }
    expect(decideSuggestionStep({ ...state, ...change })).toMatchObject(expected)
  })

  test('addresses and paths are no sentences', () => {
    const isAddress = ['www.a', 'report.pdf', 'a.bc/d', 'D:/work', './run', '?utm=1']
    const isNone = ['1/2', 'and/or', 'https://a.b/c ', 'Mr. X', 'e.g.']
    expect([isAddress.filter(isAddressInput), isNone.filter(isAddressInput)]).toEqual([isAddress, []])
  })

  test('suggestions fit the same text, with its last syllable still open', () => {
    expect(matchesSessionPrefix('안녕하', '안녕한 ')).toBe(true)
    expect(matchesSessionPrefix('안녕하', '안녕하세')).toBe(false)
    expect(matchesSessionPrefix('x'.repeat(400), `yy${'x'.repeat(500)}`)).toBe(true)
  })
})

test('of a terminal only the visible line that is typed at its end', () => {
  const screen = (line: string) => ({ prefix: line, fullText: `$ ls\nnotes.txt\n$ ${line}`, terminalMode: true })
  const read = (...contexts: object[]) => {
    let nextState = { lastPrompt: null as string | null, promptTyped: false }
    let last = {} as TypedContext
    for (const context of contexts) {
      ;({ context: last, nextState } = resolveTerminalTypingContext(context as TypedContext, nextState))
    }
    return [last.prefix, last.caretReliable]
  }
  expect(read(screen('git'), screen('git commi'))).toEqual(['git commi', true])
  expect(read(screen('a whole pasted line'))).toEqual(['a whole pasted line', false])
  expect(read({ ...screen('git'), vimMode: 'normal' })).toEqual(['', false])
  const secret = 'correct horse'
  expect(read({ prefix: secret, fullText: secret, terminalMode: true })[0]).toBe('')
  expect(read({ prefix: secret, fullText: 'Passphrase:', terminalMode: true })[0]).toBe('')
})
