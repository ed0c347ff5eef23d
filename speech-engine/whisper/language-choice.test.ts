import { expect, test } from 'vitest'
import { chooseLanguage } from './language-choice.ts'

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
