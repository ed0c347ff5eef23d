import { expect, test } from 'vitest'
import { findFuzzyEnglishForLooseJamo, looksPronounceableLatin, looksUnpronounceableLatin } from './english-lexicon.ts'
import { fixKnownMisspelling, matchCase } from './misspellings.ts'
import { isPlausibleTypoFix, parseModelTypoPairs } from './model-corrections.ts'
import { detectTypoRevert, planTypoReplacement, rebaseTypoReplacementPlan } from './replacement-plan.ts'
import { isUrlOrPathRun, looksTechnical, typoRegionStart } from './text-surroundings.ts'
import { mergeTypoCorrections, type TypoCorrection } from './typo-correction.ts'
import { buildVocabulary, fixByVocabulary } from './vocabulary.ts'

test('English words are known by their sound, and by one slip', () => {
  expect([looksPronounceableLatin('catchphrase'), looksUnpronounceableLatin('ektl')]).toEqual([false, false])
  expect(looksUnpronounceableLatin('qkqh')).toBe(true)
  const slips = 'helo hwllo helllllo plese gtithub fomr Helo xyzw'
  expect(slips.split(' ').map(findFuzzyEnglishForLooseJamo)).toEqual([
    'hello',
    'hello',
    'hello',
    'please',
    'github',
    'form',
    'Hello',
    null,
  ])
})

test('known misspellings are mended in the case in which they were typed', () => {
  const misspelled = 'Dont DONT im IM pls 됬읍니다 괜찬아요 괜찬 금새로 않하고 올께요 부모님께'.split(' ')
  expect(misspelled.map(fixKnownMisspelling)).toEqual([
    "Don't",
    "DON'T",
    "I'm",
    "I'm",
    'please',
    '됐습니다',
    '괜찮아요',
    null,
    null,
    '안 하고',
    '올게요',
    null,
  ])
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

test('the vocabulary counts words of three letters and more', () => {
  const vocabulary = buildVocabulary([
    { text: 'Hello world, hello API a2', count: 2 },
    { text: 'abc123def', count: 0 },
  ])
  expect(Object.fromEntries(vocabulary)).toEqual({ hello: 4, world: 2, api: 2, abc: 1, def: 1 })
  const near = new Map([
    ['blorpa', 4],
    ['blorpb', 4],
    ['world', 2],
  ])
  expect(['blorpx', 'wrold'].map((word) => fixByVocabulary(word, near))).toEqual([null, null])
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
})
