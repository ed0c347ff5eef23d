import { expect, test } from 'vitest'
import {
  isCommonEnglishWord,
  isQwertyAdjacent,
  looksPronounceableLatin,
  looksUnpronounceableLatin,
} from './english-lexicon.ts'
import { detectJamoNoise, hasSuspiciousTypo } from './jamo-noise.ts'
import { fixKnownMisspelling, matchCase, resolveContraction } from './misspellings.ts'
import {
  buildModelTypoHints,
  isPlausibleTypoFix,
  parseModelTypoPairs,
  validateModelCorrections,
} from './model-corrections.ts'
import { detectTypoRevert, planTypoReplacement, rebaseTypoReplacementPlan } from './replacement-plan.ts'
import { isUrlOrPathRun, looksTechnical, typoRegionStart } from './text-surroundings.ts'
import { mergeTypoCorrections, type TypoCorrection } from './typo-correction.ts'
import { detectTypos, type TypoDetectionOptions } from './typo-detection.ts'
import { buildVocabulary } from './vocabulary.ts'

test('English words are known with their regular forms, unless their keys write Korean', () => {
  const known = 'Teams Running redeploy unhappy misconfigured overloaded stopped stopping cities happily'.split(' ')
  const unknown = 'turns checks girls hopeless dis kubectl'.split(' ')
  expect(known.filter((word) => !isCommonEnglishWord(word))).toEqual([])
  expect(unknown.filter(isCommonEnglishWord)).toEqual([])
  expect([isQwertyAdjacent('f', 'e'), isQwertyAdjacent('e', 'f'), isQwertyAdjacent('Q', 'A')]).toEqual([
    true,
    false,
    true,
  ])
  expect([looksPronounceableLatin('catchphrase'), looksUnpronounceableLatin('ektl')]).toEqual([false, false])
  expect(looksUnpronounceableLatin('qkqh')).toBe(true)
})

test('known misspellings are mended in the case in which they were typed', () => {
  const misspelled = 'Dont DONT im IM i pls 됬읍니다 괜찬아요 괜찬 금새로 않하고 올께요 부모님께'.split(' ')
  expect(misspelled.map(fixKnownMisspelling)).toEqual([
    "Don't",
    "DON'T",
    "I'm",
    "I'm",
    'I',
    'please',
    '됐습니다',
    '괜찮아요',
    null,
    null,
    '안 하고',
    '올게요',
    null,
  ])
  expect(["DON'T", "Cann't", "I'M", 'dont'].map(resolveContraction)).toEqual(["DON'T", "Can't", "I'm", null])
  expect(['WICH', 'Wich', 'wIch', 'I'].map((typed) => matchCase(typed, 'which'))).toEqual([
    'WHICH',
    'Which',
    'which',
    'Which',
  ])
})

test('addresses, paths and code are guarded, ordinary punctuation is not', () => {
  const isGuarded = (text: string, word: string) => {
    const start = text.lastIndexOf(word)
    return isUrlOrPathRun(text, start, start + word.length)
  }
  const guarded = [
    ['src/main/rkskek', 'rkskek'],
    ['file.txt', 'file'],
    ['name.co/dkssud', 'dkssud'],
    ['rkskek:', 'rkskek'],
    ['dkssud...rkskek', 'rkskek'],
    ['me@dkssud', 'dkssud'],
  ] as const
  const open = [
    ['ska/du', 'ska'],
    ['L.A.fh', 'fh'],
    ['10:dp', 'dp'],
    ['안녕!!..rkskek', 'rkskek'],
    ['@dkssud', 'dkssud'],
  ] as const
  expect(guarded.filter(([text, word]) => !isGuarded(text, word))).toEqual([])
  expect(open.filter(([text, word]) => isGuarded(text, word))).toEqual([])

  const isTechnical = (text: string, word = 'teh') => {
    const start = text.indexOf(word)
    return looksTechnical(text, { text: word, start, end: start + word.length })
  }
  expect(['a-teh', 'teh(', 'teh.txt', '#teh', '(teh)', 'teh.', 'teh-'].map((text) => isTechnical(text))).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
    false,
  ])
  expect(isTechnical('teh2', 'teh2')).toBe(true)
  const texts = [`${'x'.repeat(50)} ${'y'.repeat(100)}`, 'x'.repeat(130), `${'x'.repeat(121)}\ry`]
  expect(texts.map(typoRegionStart)).toEqual([51, 130, 122])
})

test.each<[text: string, expected: string[], options?: TypoDetectionOptions]>([
  ['ektl ', ['0 ektl=다시 layout']],
  ['ektl', []],
  ['ektl', ['0 ektl=다시 layout'], { includeTrailingToken: true }],
  ['teh cat ', ['0 teh=the dictionary']],
  ['teh cat ', [], { layoutOnly: true }],
  ['teh cat ', [], { ignoredWords: ['TEH'] }],
  ['teh 123 ', ['0 teh=the dictionary']],
  ['hello i am ', ['6 i=I dictionary']],
  ['나는 i 좋아 ', []],
  ['wrold is big', ['0 wrold=world vocabulary'], { vocabulary: new Map([['world', 5]]) }],
  ['wrold is big', [], { vocabulary: new Map([['world', 2]]) }],
  [
    'blorpx is',
    [],
    {
      vocabulary: new Map([
        ['blorpa', 4],
        ['blorpb', 4],
      ]),
    },
  ],
  [':ㅈㅂ', ['1 ㅈㅂ=wq layout'], { includeTrailingToken: true }],
  [':ㅂ!', ['1 ㅂ=q layout'], { includeTrailingToken: true }],
  ['a:ㅈㅂ', [], { includeTrailingToken: true }],
  ['hello[ world', ['0 hello[=hello layout']],
  ['hello[ world]', []],
  ['my self ', ['0 my self=myself layout'], { layoutOnly: true }],
  ['my self', [], { layoutOnly: true, includeTrailingToken: true }],
  ['My self', ['0 My self=Myself layout'], { includeTrailingToken: true }],
  ['my selves ', []],
  ['we have 새 애 this', ['8 새=to layout', '10 애=do layout']],
  ['dl ekdma cnffurdms ', ['0 dl=이 layout', '3 ekdma=다음 layout', '9 cnffurdms=출력은 layout']],
  ['sms qhsoTdjdy ', ['4 qhsoTdjdy=보냈어요 layout']],
  ['새 IT ', []],
  ['새 애 ', []],
  ['내 애 ', []],
  ['내 ㅣㅐㅜㅎ ', ['0 내=so layout', '2 ㅣㅐㅜㅎ=long layout']],
  ['ㅁ 래그 ', ['0 ㅁ=a layout', '2 래그=form layout']],
  ['ㅁ API ', []],
  ["let's 해 ", ['6 해=go layout']],
  ["the 'ㄹ갴두 ", ["4 'ㄹ갴두='frozen layout"]],
  ['놈게 ', []],
  ['a 놈게 ', ['2 놈게=sharp layout']],
  ['aektl', ['1 ektl=다시 layout'], { terminalMode: true, includeTrailingToken: true }],
  ['aektl', [], { includeTrailingToken: true }],
])('%j holds %j', (text, expected, options) => {
  const found = detectTypos(text, options)
  expect(found.map(({ start, from, to, source }) => `${start} ${from}=${to} ${source}`)).toEqual(expected)
  expect(found.every(({ start, end, from }) => text.slice(start, end) === from)).toBe(true)
})

test('stray jamo go, and those that are meant stay', () => {
  const clean = (text: string) =>
    detectJamoNoise(text).reduceRight((rest, { start, end, to }) => rest.slice(0, start) + to + rest.slice(end), text)
  const noisy = ['회ㅇ의', '사ㅏ람', '회의ㅇ ', '오늘 ㅇ 회의', 'hello ㄴ world', '안녕ㅏ']
  expect(noisy.map(clean)).toEqual(['회의', '사람', '회의 ', '오늘 회의', 'hello world', '안녕'])
  const meant = ['회의ㅇ', 'hello ㅇ world', '고마워ㅎ', '감사ㅠㅠ', 'ㄱㅅ', 'ㅋ', '안녕ㄴ']
  expect(meant.map(clean)).toEqual(meant)
  expect(['hello wrold', '회ㅇ의', '똠양꿍', 'ㅑㄹ'].every(hasSuspiciousTypo)).toBe(true)
  expect(['hello world', 'hello api', '사람ㄷ', '오늘 ㅇ', 'ㅋㅋㅋ'].filter(hasSuspiciousTypo)).toEqual([])
})

test('the vocabulary counts words of three letters and more', () => {
  const vocabulary = buildVocabulary([
    { text: 'Hello world, hello API a2', count: 2 },
    { text: 'abc123def', count: 0 },
  ])
  expect(Object.fromEntries(vocabulary)).toEqual({ hello: 4, world: 2, api: 2, abc: 1, def: 1 })
})

const correction = (start: number, from: string, to: string): TypoCorrection => ({
  start,
  end: start + from.length,
  from,
  to,
  source: 'model',
})

test('a plan retypes the text from the first correction on, and refuses what a backspace may not take singly', () => {
  const plan = planTypoReplacement('see teh cat', [correction(8, 'cat', 'dog'), correction(4, 'teh', 'the')])
  expect(plan).toMatchObject({ deleteCount: 7, originalText: 'teh cat', insertText: 'the dog' })
  expect(planTypoReplacement(`teh${'x'.repeat(117)}`, [correction(0, 'teh', 'the')])).not.toBeNull()
  for (const text of [
    `teh${'x'.repeat(118)}`,
    'teh 😀',
    'teh e\u0301',
    'teh\nx',
    'teh \u1100',
    'teh\u200b',
    'teh\ufe0f',
    'the',
  ]) {
    expect(planTypoReplacement(text, [correction(0, 'teh', 'the')])).toBeNull()
  }
  expect(planTypoReplacement('teh cat', [correction(0, 'teh c', 'the c'), correction(4, 'cat', 'dog')])).toBeNull()

  if (!plan) throw new Error('no plan')
  const rebase = (added: string, most?: number) =>
    rebaseTypoReplacementPlan(plan, 'see teh cat', `see teh cat${added}`, most)
  expect(rebase('')).toBe(plan)
  expect(rebase(' ')).toMatchObject({ deleteCount: 8, originalText: 'teh cat ', insertText: 'the dog ' })
  expect([rebase('', 6), rebase('1234567'), rebase('\n'), rebase(' ', 7)]).toEqual([null, null, null, null])
  expect(rebaseTypoReplacementPlan(plan, 'see teh cat', 'see teh')).toBeNull()
  expect(detectTypoRevert('see teh', { from: 'teh', to: 'the', tailLength: 3 })).toBe(true)
  expect(detectTypoRevert('the teh', { from: 'teh', to: 'the', tailLength: 3 })).toBe(false)
})

test('of two corrections for one place the first list wins; neighbours both stay', () => {
  const first = [correction(4, 'abc', 'x')]
  const second = [correction(6, 'cd', 'y'), correction(7, 'de', 'z'), correction(0, 'abcd', 'w')]
  expect(mergeTypoCorrections(first, second).map(({ start }) => start)).toEqual([0, 4, 7])
})

test('a model learns how suspicious words read in the other layout', () => {
  expect(buildModelTypoHints('네갸ㅜㅎ에서 dkssudgktpd ㅋㅋ 오늘 hello ㅗ디ㅐ ㅗ디ㅐ')).toEqual([
    '- "네갸ㅜㅎ에서" (영문 자판 키 입력값: "spring에서")',
    '- "dkssudgktpd" (한글 자판 조합값: "안녕하셍")',
    '- "ㅗ디ㅐ" (영문 자판 키 입력값: "helo")',
  ])
  expect(buildModelTypoHints('똠a 똠 뷁 뷁이 햏 햏이 뷀 뷀이 쀍')).toHaveLength(6)
})

test('of a model only mended slips are taken, on the words that it meant', () => {
  const answer = '없음\n1. "teh" => "the"\r\n- wrold -> world\n* same → same\n`ㅗ디ㅐ` ⇒ hello'
  expect(parseModelTypoPairs(answer).map(({ from, to }) => `${from}=${to}`)).toEqual([
    'teh=the',
    'wrold=world',
    'ㅗ디ㅐ=hello',
  ])

  const plausible = [
    'teh the',
    'beleeve believe',
    'ㅗ디ㅐ hello',
    'dkssudgktpd 안녕하세요',
    '회으 회의',
    '안뇽하세요 안녕하세요',
  ]
  const wild = [
    'hello Hello',
    'abc1 abc2',
    'ㅑㄹ if',
    'wrlo worl',
    'cat dog',
    '오늘 내일',
    '사람 person',
    '회의 meeting',
    'abcde abxye',
  ]
  const isTaken = (pair: string) => isPlausibleTypoFix(...(pair.split(' ') as [string, string]))
  expect(plausible.filter((pair) => !isTaken(pair))).toEqual([])
  expect(wild.filter(isTaken)).toEqual([])

  const validate = (text: string, from: string, to: string, options = {}) =>
    validateModelCorrections(
      text,
      [
        { from, to },
        { from, to: `${to}s` },
      ],
      options,
    ).map(({ start, to: mended }) => `${start} ${mended}`)
  expect(validate('teh cat teh ', 'teh', 'the')).toEqual(['8 the'])
  expect(validate('see ㅗ디ㅐ', 'helo', 'hello')).toEqual(['4 hello'])
  expect(validate('회으는', '회으', '회의')).toEqual(['0 회의는'])
  expect(validate('teh ', 'teh', 'the', { ignoredWords: ['Teh'] })).toEqual([])
  expect(validate('teh ', 'teh', 'the', { knownWords: new Set(['teh']) })).toEqual([])
  expect(validate('@teh ', 'teh', 'the')).toEqual([])
})
