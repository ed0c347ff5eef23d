import { expect, test } from 'vitest'
import { chooseLanguage, findLanguage } from './language-choice.ts'

test("the person's own language holds unless the sound speaks clearly for another one", () => {
  const table: [expected: string, likelihoods: Record<string, number>, seconds: number][] = [
    ['ko', { ja: 0.9, ko: 0.05, en: 0.01 }, 3.5],
    ['ko', { en: 0.45, ko: 0.2, ja: 0.3 }, 1],
    ['en', { en: 0.6, ko: 0.3 }, 1],
    ['fr', { fr: 0.99, ko: 0.001 }, 3.5],
    ['ko', { fr: 0.99, ko: 0.001 }, 1],
  ]
  for (const [expected, likelihoods, seconds] of table)
    expect(chooseLanguage(likelihoods, ['ko', 'en'], seconds).language).toBe(expected)
  expect(chooseLanguage({ pt: 0.4, es: 0.3 }, [], 1).language).toBe('pt')
})

test('"Sí" is Spanish though it sounds like English, unless English was just spoken', () => {
  const si = { en: 0.775, cy: 0.046, es: 0.001 }
  expect(chooseLanguage(si, ['es', 'en'], 0.4).language).toBe('es')
  expect(chooseLanguage(si, ['es', 'en'], 0.4, 'en').language).toBe('en')
  expect(chooseLanguage({ en: 0.86 }, ['ko', 'en'], 0.4).language).toBe('en')
})

test('an unclear word is in the language that was spoken last, or in the own one where that is likelier', () => {
  const spoken = { en: 0.99, ko: 0.001 }
  expect(findLanguage({ el: 0.6, en: 0.2 }, ['ko', 'en'], 0.8).language).toBe('ko')
  expect(findLanguage(spoken, ['ko', 'en'], 4).language).toBe('en')
  expect(findLanguage({ el: 0.6, en: 0.2 }, ['ko', 'en'], 0.8).language).toBe('en')
  expect(findLanguage({ ja: 0.5, ko: 0.35, en: 0.02 }, ['ko', 'en'], 0.6).language).toBe('ko')
})
