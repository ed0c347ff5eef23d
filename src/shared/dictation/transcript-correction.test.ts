import { expect, test } from 'vitest'
import { restoreProtectedQualifiers, stripInventedMarkers } from './rewrite-guards.ts'
import { correctLearnedTerms, replaceDictionaryTerms } from './transcript-correction.ts'
import {
  appendGlossaryHint,
  buildGlossaryPromptSection,
  buildTranscriptGlossary,
  EMPTY_GLOSSARY,
  sanitizeGlossaryLine,
} from './transcript-glossary.ts'

test.each([
  ['vs code 열어 줘', 'VSCode', '브이에스코드, vs code', 'VSCode 열어 줘'],
  ['avs codec', 'VSCode', 'vs code', 'avs codec'],
  ['김민수 씨와 민수 씨', '김민수', '민수', '김민수 씨와 김민수 씨'],
  ['VS Code Insiders', 'VS Code Insiders', 'vs code', 'VS Code Insiders'],
  ['달러', '$&', '달러', '$&'],
  ['react js와 React', 'React', 'react js', 'React와 React'],
  ['리액트 제이에스로 리액트', '리액트', '리액트 제이에스', '리액트로 리액트'],
  ['깃허브니까 깃허브지만 깃허브계정으로', 'GitHub', '깃허브', 'GitHub니까 GitHub지만 GitHub계정으로'],
  ['비타민수치는 민수씨가', '김민수', '민수', '비타민수치는 김민수씨가'],
  ['react jsx', 'React', 'react js', 'react jsx'],
])('%j with the term %s heard as %s', (text, word, pronunciation, expected) => {
  const once = replaceDictionaryTerms(text, [{ word, pronunciation }])
  expect(once.text).toBe(expected)
  expect(replaceDictionaryTerms(once.text, [{ word, pronunciation }])).toEqual({ text: expected, changes: [] })
})

const phrase = (text: string, count = 1) => ({ text, count })

const isNone = () => false

test('mends learned identifiers by one letter, where one is the most frequent', () => {
  const glossary = buildTranscriptGlossary({ phrases: [phrase('GitHub', 5), phrase('carts', 4), phrase('parts', 4)] })
  const text = 'githb 열어, githb에서 gth cartz GITHUB'
  expect(correctLearnedTerms(text, glossary, isNone)).toEqual({
    text: 'GitHub 열어, githb에서 gth carts GITHUB',
    corrections: [
      { from: 'githb', to: 'GitHub', source: 'learned' },
      { from: 'cartz', to: 'carts', source: 'learned' },
    ],
  })
  expect(correctLearnedTerms('warts', glossary, isNone).corrections).toEqual([])
  expect(correctLearnedTerms('cartz', glossary, (word) => word === 'cartz').corrections).toEqual([])
  expect(correctLearnedTerms('Cartz', glossary, isNone).corrections).toEqual([])
})

test('builds the hint and the prompt section from both sources', () => {
  const glossary = buildTranscriptGlossary({
    dictionary: [{ word: 'VSCode', pronunciation: 'vs code' }, { word: '회의\n록' }, { word: 'vscode' }],
    phrases: [phrase('GitHub 그리고 안녕', 5), phrase('dkssud 반가워요', 2)],
  })
  expect(appendGlossaryHint(' ', glossary)).toBe('용어: VSCode, 회의 록, GitHub, 안녕.')
  expect(buildGlossaryPromptSection(glossary, '안녕').split('\n')).toEqual([
    expect.stringMatching(/^\[사용자 용어/),
    '- VSCode (다르게 들리면: vs code)',
    '- 회의 록',
    '',
    expect.stringMatching(/^\[사용자가 자주 쓰는 용어/),
    'VSCode, 회의 록, GitHub, 안녕',
    '',
    expect.stringMatching(/^\[사용자가 실제로 쓰는 표현/),
    '- GitHub 그리고 안녕',
  ])
  expect(buildGlossaryPromptSection(glossary, 'Hello')).toMatch(
    /^\[The user's terms.*\n- VSCode \(may be heard as: vs code\)/,
  )
})

test('an empty glossary adds nothing', () => {
  expect(buildTranscriptGlossary({})).toBe(EMPTY_GLOSSARY)
  expect(appendGlossaryHint('', EMPTY_GLOSSARY) + buildGlossaryPromptSection(EMPTY_GLOSSARY, '')).toBe('')
})

test('the hint ends before the first term that is too long for it', () => {
  const words = ['a'.repeat(100), 'b'.repeat(100), 'c'.repeat(100), 'd'].map((word) => ({ word }))
  expect(buildTranscriptGlossary({ dictionary: words }).promptHint).toHaveLength('용어: .'.length + 202)
  expect(sanitizeGlossaryLine('x'.repeat(130))).toBe(`${'x'.repeat(119)}…`)
})

test('puts a dropped qualifier back', () => {
  expect(restoreProtectedQualifiers('거의 다 끝났어요', '다 끝났어요')).toBe('거의 다 끝났어요')
  expect(restoreProtectedQualifiers('거의 다 끝났어요', '끝났어요, 거의')).toBe('끝났어요, 거의')
  expect(restoreProtectedQualifiers('예약 확인해 주세요', '확인해 주세요')).toBe('확인해 주세요')
})

test.each([
  ['안녕하세요', '[00:12] 안녕하세요', '안녕하세요'],
  ['[화자 1] 네', '[화자 1] 네 [화자 2] 좋아요', '[화자 1] 네 좋아요'],
  ['[SPEAKER 1] Yes', '[speaker 1] Yes', '[speaker 1] Yes'],
  ['[00:12] 네', '[00:12] [화자 1] 네', '[00:12] 네'],
])('of the times and speakers in an answer to %j only its own stay', (input, output, kept) => {
  expect(stripInventedMarkers(input, output)).toBe(kept)
})
