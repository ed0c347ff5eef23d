import { expect, test } from 'vitest'
import { chooseLanguage, findLanguages, type Likelihoods } from './language-choice.ts'

test('a language wins that is likely both by its sound and for the person', () => {
  const table: [expected: string, likelihoods: Likelihoods, seconds: number, own: string[], latest?: string][] = [
    // Whoever speaks another language than the program's is understood from the first sentence.
    ['ko', { ko: 0.84, ja: 0.1, en: 0.006 }, 3, ['en']],
    ['ja', { ja: 0.998, ko: 0.001 }, 2.2, ['ko', 'en']],
    ['ja', { ja: 0.998, ko: 0.001 }, 2.2, ['en']],
    ['ko', { ja: 0.86, ko: 0.1, en: 0.02 }, 2.2, ['en']],
    ['en', { en: 0.86 }, 0.5, ['ko', 'en']],
    // Short words and accents sound like other languages.
    ['ko', { ja: 0.9, ko: 0.05, en: 0.01 }, 3.5, ['ko', 'en']],
    ['ko', { ja: 0.65, en: 0.12, ko: 0.03 }, 0.7, ['ko', 'en']],
    ['de', { cy: 0.84, en: 0.05, de: 0.01 }, 2.5, ['de', 'en']],
    // "Sí"
    ['es', { en: 0.775, cy: 0.046, es: 0.001 }, 0.4, ['es', 'en']],
    ['en', { en: 0.775, cy: 0.046, es: 0.001 }, 0.4, ['es', 'en'], 'en'],
    ['ja', { ja: 0.978, en: 0.005, ko: 0.005 }, 1, ['ko', 'en']],
    ['ko', { ja: 0.99, ko: 0.004 }, 3, ['en'], 'ko'],
    // "Ja, gerne" with an accent: who has set the program to German speaks it from the first word.
    ['de', { en: 0.33, ja: 0.16, de: 0.002 }, 1.1, ['de', 'en']],
    // Those who speak two languages.
    ['ko', { ja: 0.5, ko: 0.35, en: 0.02 }, 0.6, ['ko', 'en'], 'en'],
    ['en', { en: 0.98, ko: 0.002 }, 2, ['ko', 'en'], 'ko'],
    ['ko', { ko: 0.6, en: 0.1 }, 1.2, ['en', 'ko']],
    ['pt', { pt: 0.4, es: 0.3 }, 1, []],
  ]
  for (const [expected, likelihoods, seconds, own, latest] of table)
    expect(chooseLanguage({ likelihoods, seconds }, own, latest).language, JSON.stringify(likelihoods)).toBe(expected)
})

test('of two that nobody expected, the words must tell; English ones would always do', () => {
  const closestTo = (likelihoods: Likelihoods, own: string[], latest?: string) =>
    chooseLanguage({ likelihoods, seconds: 2 }, own, latest).rival
  const rivalOf = (likelihoods: Likelihoods, own: string[]) => {
    const rival = closestTo(likelihoods, own)
    return rival?.isClose ? rival.language : undefined
  }
  expect(rivalOf({ uk: 0.99, ru: 0.003 }, ['en'])).toBe('ru')
  expect(rivalOf({ ja: 0.97, ko: 0.02 }, ['en'])).toBe('ko')
  expect(rivalOf({ ja: 0.997, ko: 0.001 }, ['en'])).toBeUndefined()
  expect(rivalOf({ ko: 0.2, ja: 0.7 }, ['en'])).toBeUndefined()
  expect(rivalOf({ ko: 0.6, ja: 0.4 }, ['ko', 'en'])).toBeUndefined()
  // "Ich komme heute etwas später ins Büro", and English with an accent.
  expect(rivalOf({ de: 0.4, en: 0.14, ko: 0.001 }, ['ko', 'en'])).toBe('de')
  expect(rivalOf({ en: 0.3, de: 0.4 }, ['en'])).toBeUndefined()
  // One wrong guess doesn't lead to the next.
  expect(closestTo({ ru: 0.95, uk: 0.029 }, ['en'], 'uk')).toMatchObject({ language: 'ru', isClose: true })
  // Nothing but words that don't fit tells of a strong accent.
  expect(closestTo({ en: 0.9, yi: 0.05, de: 0.004 }, ['en'])).toMatchObject({ language: 'de', isClose: false })
  expect(closestTo({ ar: 0.9, de: 0.0002 }, ['en'], 'de')?.language).toBe('de')
})

test('unclear words are in the language of the rest, and of what was said before', () => {
  const unclear = { likelihoods: { en: 0.3, ko: 0.05 }, seconds: 1 }
  const korean = { likelihoods: { ko: 0.95, en: 0.01 }, seconds: 4 }
  const find = (sounds: (typeof unclear | typeof korean)[], isPartial?: boolean) =>
    findLanguages(sounds, ['en'], isPartial).map(({ language }) => language)
  expect(find([unclear])).toEqual(['en'])
  expect(find([korean], true)).toEqual(['ko'])
  expect(find([unclear])).toEqual(['en'])
  expect(find([unclear, korean])).toEqual(['ko', 'ko'])
  expect(find([unclear])).toEqual(['ko'])
  // One voice that sounds like another language does so in each sentence.
  const accented = [
    { likelihoods: { ja: 0.99, ko: 0.004 }, seconds: 3 },
    { likelihoods: { ja: 0.71, ko: 0.24 }, seconds: 2 },
    { likelihoods: { ja: 0.64, ko: 0.21 }, seconds: 2 },
  ]
  expect(findLanguages(accented, ['en']).map(({ language }) => language)).toEqual(['ko', 'ko', 'ko'])
})
