import { expect, test } from 'vitest'
import { resolveTranslationWithFallback } from '../../shared/texts/lookup.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { getI18n } from './translator.ts'

test.each([
  ['zh-TW', 'zh-TW'],
  ['KO', 'ko'],
  ['', 'ko'],
  [undefined, 'ko'],
])('the locale %j is served as %s', (wanted, used) => {
  expect(getI18n(wanted).locale).toBe(used)
})

test('slots are filled when a value is given and stay when none is', () => {
  const { t } = getI18n('en')
  expect(t('history.entries', { count: 3 })).toBe('3 entries')
  expect(t('history.entries', { total: 3 })).toBe('{{count}} entries')
  expect(t('commands.defaultPrompt')).toContain('{{text}}')
  expect(t('no.such.key' as TextKey)).toBe('no.such.key')
  expect(t('toString' as TextKey)).toBe('toString')
})

test('nothing is counted in the plural in Brazil, too', () => {
  const { t } = getI18n('pt')
  expect([0, 1, 2].map((count) => t('home.summary.words', { count }))).toEqual([
    '0 palavras',
    '1 palavra',
    '2 palavras',
  ])
})

test.each([
  ['the first catalogue that holds the key', 'a', 'English a'],
  ['an empty text counts as held', 'empty', ''],
  ['Korean comes last', 'b', 'Korean b'],
])('%s', (_, key, text) => {
  expect(
    resolveTranslationWithFallback(key, { empty: '' }, { a: 'English a' }, { a: 'x', b: 'Korean b', empty: 'x' }),
  ).toBe(text)
})

test('values go in character for character, one after another', () => {
  const catalog = { key: '{{first}} {{second}} {{first}}' }
  const text = resolveTranslationWithFallback('key', catalog, undefined, undefined, {
    first: '$& {{second}}',
    second: '\\$1',
  })
  expect(text).toBe('$& \\$1 \\$1 $& \\$1')
})

test.each([
  ['unifiedSearch.noResultsDescription', { query: '예산안' }, '‘예산안’과 일치하는'],
  ['unifiedSearch.noResultsDescription', { query: '회의' }, '‘회의’와 일치하는'],
  ['unifiedSearch.noResultsDescription', { query: 'KPI' }, '‘KPI’와 일치하는'],
  ['update.status.available', { version: '1.0.2' }, 'v1.0.2가 있습니다'],
  ['update.status.available', { version: '1.1.0' }, 'v1.1.0이 있습니다'],
  ['tools.dictionary.deleted', { word: '김서울' }, "'김서울'을 삭제"],
  ['input.exclusion.addButton', { app: 'notepad.exe' }, 'notepad.exe을(를) 제외'],
  ['settings.llm.accountSignedIn', { email: '서울' }, '서울로 로그인됨'],
] as const)('a Korean particle in %s fits %j', (key, params, text) => {
  expect(getI18n('ko').t(key, params)).toContain(text)
})
