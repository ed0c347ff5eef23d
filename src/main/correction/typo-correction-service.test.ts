import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createWordKnowledge } from '../../shared/correction/word-knowledge.ts'
import { typedContext } from '../../shared/typing/test-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { getDictionaryFolder } from '../system/paths.ts'
import { readDictionary } from './dictionary-file.ts'
import { type TypoCorrectionDeps, TypoCorrectionService } from './typo-correction-service.ts'
import { TypoRules } from './typo-rules.ts'
import type { TypoRulesAccess } from './typo-rules-client.ts'

const ANSWER_MS = 1000
const rules = new TypoRules(
  createWordKnowledge({
    english: readDictionary(getDictionaryFolder('en')),
    korean: readDictionary(getDictionaryFolder('ko')),
    others: [],
  }),
)
let isNew = true
const access: TypoRulesAccess = {
  prepare() {
    const answer = isNew
    isNew = false
    return answer
  },
  ask: async (rule, ...values) => (rules[rule] as (...values: unknown[]) => never).call(rules, ...values),
  forget() {
    isNew = true
  },
  dispose() {},
}
let typed: [deleteCount: number, text: string][]
let lastKeyAt: number
let revision = 7
let prompts: string[]
let answer: string
let ports: TypoCorrectionDeps
let service: TypoCorrectionService

beforeEach(() => {
  vi.useFakeTimers()
  initInMemoryConfig()
  typed = []
  prompts = []
  lastKeyAt = 1
  answer = '없음'
  ports = {
    async replaceBeforeCaret(deleteCount, text, options = {}) {
      if (!options.canApply?.()) return false
      options.beforeApply?.(0)
      typed.push([deleteCount, text])
      return true
    },
    lastKeyAt: () => lastKeyAt,
    inputRevision: () => revision,
    nativeInputTick: () => null,
    expectProgrammaticKeys: vi.fn(),
    expectProgrammaticInsert: () => () => {},
    foregroundHandle: () => 5,
    readAgain: vi.fn(),
    recentTexts: () => [],
    warmModel: () => null,
    async *generate(prompt, { signal }) {
      prompts.push(prompt)
      await new Promise((resolve) => {
        setTimeout(resolve, ANSWER_MS)
        signal.addEventListener('abort', resolve)
      })
      yield answer
    },
  }
  service = new TypoCorrectionService(ports, access)
})
afterEach(() => {
  service.dispose()
  vi.useRealTimers()
})

/** As if each had been typed from its start, unless another revision is given. */
function reading(prefix: string, rest: Partial<TypedContext> = {}): TypedContext {
  revision = rest.inputRevision ?? revision + prefix.length
  const field = {
    fullText: `before ${prefix}`,
    windowHandle: 5,
    idleMs: 30,
    inputRevision: revision,
    typedKeys: revision,
  }
  return typedContext(prefix, { ...field, ...rest })
}
const handle = (context: TypedContext) => service.handleTypingContext(context)
const settle = () => vi.advanceTimersByTimeAsync(0)

test('a finished word is mended at once, one that may still grow after a pause', async () => {
  expect(handle(reading('dkssud'))).toBe('pass')
  expect(handle(reading('dkssud '))).toBe('checking')
  await settle()
  expect(handle(reading('안녕 '))).toBe('pass')
  expect(handle(reading('안녕 gktpdy', { idleMs: 700 }))).toBe('checking')
  await settle()
  expect(typed).toEqual([
    [7, '안녕 '],
    [6, '하세요'],
  ])
  ports.foregroundHandle = () => 6
  expect(handle(reading('안녕 gktpdy', { idleMs: 700, windowHandle: 6 }))).toBe('checking')
})

test('a slip is mended also where the writer paused before the blank behind it', async () => {
  for (const text of ['I see teh', 'I see teh mail today ']) {
    handle(reading(text, { idleMs: 700 }))
    await settle()
  }
  expect(typed).toEqual([[15, 'the mail today ']])
})

test.each([
  ['im Garten mit Oma ', 'is what they said to us ', []],
  ['i think ', 'so ', [[11, 'I think so ']]],
])(
  'a word that somebody saw and left in %j stays unless the next ones show what was meant',
  async (seen, next, expected) => {
    for (const text of [seen, seen + next]) {
      handle(reading(text, { idleMs: 700 }))
      await settle()
    }
    expect(typed).toEqual(expected)
  },
)

test('slips on either side of a right word are mended together when the writer stops', async () => {
  handle(reading(''))
  for (const idleMs of [30, 700]) {
    handle(reading('dlqjs meeting ekfms skffh ', { idleMs }))
    await settle()
  }
  expect(typed).toEqual([[26, '이번 meeting 다른 날로 ']])
})

test.each([5, 6])('what was pasted stays as it is, in the same window and in another: %i', async (windowHandle) => {
  ports.foregroundHandle = () => windowHandle
  handle(reading('', { inputRevision: 10 }))
  handle(reading('login: dkssud', { windowHandle, inputRevision: 12, editedSinceFocus: windowHandle === 5 }))
  for (const idleMs of [30, 700]) {
    handle(reading('login: dkssud or so ', { windowHandle, idleMs, inputRevision: 19 }))
    await settle()
  }
  expect(typed).toEqual([])
})

test.each([
  ['at once behind a text that stood there', 'A letter', 'A letter\nto somebody dkssud ', [7, '안녕 ']],
  ['with one before a pause that made sense', 'so ', 'so todrkrdpsms ', [15, '내 생각에는 ']],
])('a word in the wrong mode is mended %s', async (_where, before, text, expected) => {
  handle(reading(before, { idleMs: 700 }))
  await settle()
  handle(reading(text, { inputRevision: revision + 12 }))
  await settle()
  expect(typed).toEqual([expected])
})

test('words written while the dictionaries are being read are mended at the next pause, older ones are not', async () => {
  const { ask } = access
  const dictionaries = Promise.withResolvers<void>()
  access.ask = async (...values) => {
    await dictionaries.promise
    return ask(...values)
  }
  try {
    // The first words stood there before.
    handle(reading('I recieve teh ', { inputRevision: 4 }))
    handle(reading('I recieve teh mail today '))
    dictionaries.resolve()
    await settle()
    expect(typed).toEqual([])
    handle(reading('I recieve teh mail today ', { idleMs: 700 }))
    await settle()
    expect(typed).toEqual([[15, 'the mail today ']])
  } finally {
    access.ask = ask
  }
})

test('a word in the wrong mode is mended at the next pause when others followed too quickly to read it', async () => {
  const read = async (text: string, idleMs: number, inputRevision: number) => {
    handle(reading(text, { idleMs, inputRevision }))
    await settle()
  }
  await read('', 700, 7)
  await read('서버에 애찯ㄱ를 깔았습니다 ', 400, 40)
  expect(typed).toEqual([])
  await read('서버에 애찯ㄱ를 깔았습니다 ', 700, 40)
  expect(typed).toEqual([[11, 'docker를 깔았습니다 ']])
  await read('서버에 docker를 깔았습니다 ', 700, 41)
  // What was pasted is none of the typist's, who went on at once: a syllable takes several keys.
  await read('서버에 docker를 깔았습니다 ㅗ디ㅣㅐ 라고 하셨습니다 ', 700, 60)
  expect(typed).toHaveLength(1)
})

test.each([
  ['내일 ', '뵈요 ', [3, '봬요 ']],
  ['정말 괜찬아요 ', '내일 뵈요 ', [11, '괜찮아요 내일 봬요 ']],
])(
  'after "%s" the last word of "%s" is mended also when it came while the first were being looked at',
  async (first, last, expected) => {
    const { ask } = access
    const busy = Promise.withResolvers<void>()
    access.ask = async (...values) => {
      await busy.promise
      return ask(...values)
    }
    try {
      expect(handle(reading(first))).toBe('checking')
      expect(handle(reading(first + last, { idleMs: 700 }))).toBe('checking')
      busy.resolve()
      await settle()
      expect(typed).toEqual([expected])
    } finally {
      access.ask = ask
    }
  },
)

test.each(['ㅗ디ㅣㅐ', 'ㅜㅐ ㅔ개ㅠㅣ드'])('the last letter of %s may still be open', async (text) => {
  const replace = vi.spyOn(ports, 'replaceBeforeCaret')
  handle(reading(text, { idleMs: 700, isComposing: true }))
  await settle()
  expect(replace.mock.lastCall?.[2]).toMatchObject({ commitComposition: true })
})

test('a field that doesn’t take a correction is read again, but not for ever', async () => {
  ports.replaceBeforeCaret = async () => false
  for (let time = 0; time < 10; time += 1) {
    handle(reading('dkssud '))
    await settle()
  }
  expect(ports.readAgain).toHaveBeenCalledTimes(4)
})

test('a correction that came too late for someone who typed on is made at the next pause', async () => {
  handle(reading('I recieve ', { idleMs: 700 }))
  lastKeyAt += 1
  await settle()
  expect(typed).toEqual([])
  ports.warmModel = () => 'small'
  handle(reading('I recieve the mail today ', { idleMs: 400 }))
  await settle()
  handle(reading('I recieve the mail today ', { idleMs: 700 }))
  await settle()
  expect(typed).toEqual([[23, 'receive the mail today ']])
})

test('at a pause all is mended that was typed since the last one', async () => {
  handle(reading(''))
  handle(reading('wjssus eoql 12% wmdrkgks ', { idleMs: 700 }))
  await settle()
  handle(reading('recieve it 😀 teh ', { idleMs: 700 }))
  await settle()
  expect(typed).toEqual([
    [25, '전년 대비 12% 증가한 '],
    [4, 'the '],
  ])
})

test.each<[why: string, rest: Partial<TypedContext>, settings?: Parameters<typeof initInMemoryConfig>[0]]>([
  ['a password', { isPassword: true }],
  ['a user name', { isForCodes: true }],
  ['a selection', { hasSelection: true }],
  ['a normal mode', { vimMode: 'normal' }],
  ['a caret that nobody knows', { caretReliable: false }],
  ['a field that was only entered', { editedSinceFocus: false }],
  ['a terminal that may hide a password', { terminalMode: true, appName: 'xterm', fullText: 'dkssud ' }],
  ['an excluded application', {}, { inputExcludedApps: ['Mousepad.exe'] }],
  ['correction switched off', {}, { typoAutoCorrectEnabled: false }],
])('%s is left alone', async (_why, rest, settings) => {
  initInMemoryConfig(settings)
  expect(handle(reading('dkssud ', { idleMs: 700, ...rest }))).toBe('pass')
  await settle()
  expect(typed).toEqual([])
})

test('a key pressed after the decision stops the correction, and the next reading tries again', async () => {
  const { replaceBeforeCaret } = ports
  ports.replaceBeforeCaret = (...values) => {
    lastKeyAt += 1
    return replaceBeforeCaret(...values)
  }
  expect(handle(reading('dkssud '))).toBe('checking')
  await settle()
  expect(typed).toEqual([])
  ports.replaceBeforeCaret = replaceBeforeCaret
  expect(handle(reading('dkssud '))).toBe('checking')
  await settle()
  expect(typed).toHaveLength(1)
})

test('a word that the user puts back is never corrected again', async () => {
  handle(reading('see dkssud '))
  await settle()
  vi.advanceTimersByTime(300)
  // A busy program hasn't written the correction yet.
  handle(reading('see dkssud '))
  expect(configGet('typoIgnoredWords')).toEqual([])
  handle(reading('see 안녕 '))
  handle(reading('see dkssud '))
  expect(configGet('typoIgnoredWords')).toEqual(['dkssud'])
  handle(reading('see dkssud dkssud ', { idleMs: 700 }))
  await settle()
  expect(typed).toHaveLength(1)

  configSet('typoIgnoredWords', [])
  handle(reading('dhsmf '))
  await settle()
  handle(reading('오늘 '))
  vi.advanceTimersByTime(31_000)
  handle(reading('dhsmf '))
  expect(configGet('typoIgnoredWords')).toEqual([])
})

test('a slip at the start of the next message is corrected as in the one before', async () => {
  for (let message = 0; message < 2; message += 1) {
    handle(reading('this is teh ', { idleMs: 700 }))
    await settle()
    vi.advanceTimersByTime(300)
    handle(reading('', { editedSinceFocus: false }))
  }
  expect(typed).toHaveLength(2)
})

test('words learned from texts that were deleted correct nothing any more', async () => {
  const forget = vi.spyOn(access, 'forget')
  let texts = [{ text: 'world', count: 9 }]
  ports.recentTexts = () => texts
  handle(reading('see wrold ', { idleMs: 700 }))
  await settle()
  expect(typed).toEqual([[6, 'world ']])
  texts = []
  service.forgetTexts()
  expect(forget).toHaveBeenCalledOnce()
  handle(reading('see wrold ', { idleMs: 700 }))
  await settle()
  expect(typed).toHaveLength(1)
})

test('learned Korean words are looked up in Korean, also where the program speaks English', async () => {
  configSet('language', 'en')
  const prepare = vi.spyOn(access, 'prepare')
  onTestFinished(() => prepare.mockRestore())
  expect(await service.areWords(['noon', '내일', 'Miyoung'])).toEqual([true, true, false])
  expect(prepare).toHaveBeenCalledWith(true)
})

test('a warm model is asked once about a sentence, and a blank typed meanwhile is kept', async () => {
  ports.warmModel = () => 'small'
  answer = 'rhe => the'
  const settled = vi.fn()
  service.on('settled', settled)
  expect(handle(reading('see rhe cat', { idleMs: 700 }))).toBe('checking')
  expect(handle(reading('see rhe cat '))).toBe('checking')
  await vi.advanceTimersByTimeAsync(ANSWER_MS)
  expect(typed).toEqual([[8, 'the cat ']])
  expect([prompts.length, settled.mock.calls.length]).toEqual([1, 0])

  answer = '없음'
  const newest = reading('all is well here ', { idleMs: 40 })
  expect(handle(reading('all is well here', { idleMs: 700 }))).toBe('checking')
  handle(newest)
  await vi.advanceTimersByTimeAsync(ANSWER_MS)
  expect(settled.mock.calls).toEqual([[{ context: newest }]])
})

test('no model is asked about a language without a dictionary, whose words would stay as they are', async () => {
  ports.warmModel = () => 'small'
  handle(reading('мы говорили о проэкте ', { idleMs: 700 }))
  await settle()
  expect(prompts).toEqual([])
  expect(service.checking).toBe(false)
})

test('a model check ends when the text goes on, or when something is selected in the same text', async () => {
  ports.warmModel = () => 'small'
  answer = 'rhe => the'
  for (const next of [reading('see rhe cat runs'), reading('see rhe cat', { hasSelection: true })]) {
    expect(handle(reading('see rhe cat', { idleMs: 700 }))).toBe('checking')
    expect(handle(next)).toBe('pass')
    expect(service.checking).toBe(false)
    await vi.advanceTimersByTimeAsync(ANSWER_MS)
    handle(reading('another text'))
  }
  expect(typed).toEqual([])
})

test('a proposal holds the corrections and types nothing', async () => {
  const { signal } = new AbortController()
  const plan = await service.propose(reading('see teh cat'), signal)
  expect(plan).toMatchObject({ originalText: 'teh cat', insertText: 'the cat' })
  expect(await service.propose(reading('see teh cat'), AbortSignal.abort())).toBeNull()
  expect(await service.propose(reading('see teh cat', { hasSelection: true }), signal)).toBeNull()
  expect(typed).toEqual([])
})
