import { describe, expect, test } from 'vitest'
import { extractPhrases, isLearnablePhrase, isLearnableTypedText, isUrlLike, learnableText } from './learnable-text.ts'
import { countLexicalWords, countSentences } from './lexical-words.ts'
import { computeTypedDelta, isEditAtTextEnd } from './typed-delta.ts'
import { analyzeWritingContext, detectSentenceRegister, detectWritingLanguage } from './writing-context.ts'

describe('what was typed between two readings', () => {
  test.each([
    ['abc', 'abXc', 'X'],
    ['aaa', 'aaaa', 'a'],
    ['abc', 'ab', ''],
    ['abc', '', ''],
    ['', 'a'.repeat(200), 'a'.repeat(200)],
    [`${'long '.repeat(5000)}end`, `${'long '.repeat(5000)}new end`, 'new '],
  ])('%#', (previous, next, insertedText) => {
    expect(computeTypedDelta(previous, next, { keepText: true })).toMatchObject({ insertedText, replaced: false })
  })

  test('a paste is no typing', () => {
    expect(computeTypedDelta('', 'a'.repeat(201))).toMatchObject({ insertedChars: 0, replaced: true })
  })

  test.each([
    ['hello', 'hello world', true],
    ['hello world', 'hello', true],
    ['ab cd', 'ab Xcd', false],
    ['done', 'done\u200b ', true],
  ])('%j to %j: at the end %s', (previous, next, isAtEnd) => {
    expect(isEditAtTextEnd(previous, next)).toBe(isAtEnd)
  })
})

test('words are counted in every script', () => {
  expect(countLexicalWords('내일 3시 회의')).toBe(3)
  expect(countLexicalWords('사과 漢字漢字', null)).toBe(3)
  expect(countLexicalWords('漢', null)).toBe(1)
  expect(countLexicalWords('สวัสดีครับ')).toBeGreaterThan(1)
  expect(countSentences('Hi!! 네.')).toBe(3)
})

describe('what is worth learning', () => {
  test.each([
    ['a', false],
    ['5 분 5', false],
    ['══════ 상태', false],
    ['안녕 하세요', true],
    ['12:45 OK', false],
    ['ที่นี่มีน้ำดื่ม', true],
  ])('%j is prose: %s', (text, isProse) => {
    expect(isLearnablePhrase(text)).toBe(isProse)
  })

  test.each([
    ['오늘 반ㄷ', '오늘 반'],
    ['정말 웃겨 ㅋㅋ', '정말 웃겨 ㅋㅋ'],
    ['first line\nhttps://a.example/b?c\n12:45\nsecond line', 'first line second line'],
    ['cut emoji \ud83d here', 'cut emoji here'],
    [`${'word '.repeat(99)}ends😀`, `${'word '.repeat(99)}ends`],
    ['a', ''],
  ])('%# of a text', (raw, text) => {
    expect(learnableText(raw)).toBe(text)
  })

  test('what was typed has to be finished', () => {
    expect(['ok 네', 'fine then', '아냐 그건 ㅇ', 'half \ud83d'].map(isLearnableTypedText)).toEqual([
      false,
      true,
      false,
      false,
    ])
  })

  test('addresses are no sentences, questions are', () => {
    expect(['www.example.org', 'a/b', 'x=1', '뭐해?', 'and/or not'].map(isUrlLike)).toEqual([
      true,
      true,
      true,
      false,
      false,
    ])
  })

  test('phrases have two words at least, and each counts once', () => {
    expect(extractPhrases('See you soon. Ok. See  you soon! Bye for now')).toEqual(['See you soon', 'Bye for now'])
  })
})

test.each([
  'Raum 1204 ist am 27.12.2026 frei|Bis dann also',
  'Wir sehen uns am 27. Dezember im 3. Stock|Bis dann also',
  '회의는 2026. 12. 27. 오후에 있습니다|점심은 그 다음에',
  'See you at five|Then we eat, e.g. with J. Kim of example.com',
  'It is the 3.5 version|Number 5 is alive',
])('sentences end there alone: %s', (text) => {
  expect(extractPhrases(text.replace('|', '. '))).toEqual(text.split('|'))
  expect(analyzeWritingContext(text.replace('|', '. '))).toMatchObject({ currentSentence: text.split('|')[1] })
})

describe('the text before the caret', () => {
  test.each([
    ['', { mode: 'next-sentence', language: 'other', register: null, currentSentence: '' }],
    ['First one. Second 3.5', { lastSentence: 'First one.', currentSentence: 'Second 3.5' }],
    ['He said "no." Then', { lastSentence: 'He said "no.', currentSentence: 'Then' }],
    ['no end\n', { mode: 'next-sentence', lastSentence: 'no end', currentSentence: '' }],
    ['갑니다. 갑니다. 그래. 가자. ', { register: 'casual', lastSentence: '가자.' }],
  ])('%j', (prefix, expected) => {
    expect(analyzeWritingContext(prefix)).toMatchObject(expected)
  })

  test('earlier text begins with a whole word', () => {
    expect(analyzeWritingContext('One two three. Four five. Last. Now', 15).earlierText).toBe('Four five.')
  })

  test.each([
    ['회의 자료 draft due', 'ko'],
    ['漢字とかな', 'ja'],
    ['漢字', 'zh'],
    ['hello', 'en'],
    ['42!', 'other'],
  ])('%j is %s', (text, language) => {
    expect(detectWritingLanguage(text)).toBe(language)
  })

  test.each([
    ['보냈습니다.', 'formal'],
    ['연락 바랍니다.', 'formal'],
    ['그건 아니다.', 'plain'],
    ['좋아요~', 'polite'],
    ['끝났다', 'plain'],
    ['뭐야?', 'casual'],
    ['웃겨 ㅋㅋ', null],
  ])('%j is %s', (sentence, register) => {
    expect(detectSentenceRegister(sentence)).toBe(register)
  })
})
