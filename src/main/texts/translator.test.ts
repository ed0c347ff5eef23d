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
