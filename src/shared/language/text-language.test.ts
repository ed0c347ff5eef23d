import { expect, test } from 'vitest'
import { knownLanguageOf } from './text-language.ts'

test.each<[string | undefined, ...string[]]>([
  ['en', 'Thank you!', 'See you later', 'Choose another file'],
  ['de', 'Vielen Dank!', 'Guten Morgen', 'Ich komme gleich'],
  ['fr', 'Merci beaucoup', 'À demain', 'Je suis en retard'],
  ['es', 'Muchas gracias', 'Hasta mañana', 'Buenos días'],
  ['pt', 'Muito obrigado', 'Bom dia', 'Até amanhã'],
  ['it', 'Ci vediamo domani', 'Grazie mille'],
  ['vi', 'Cảm ơn bạn', 'Hẹn gặp lại'],
  ['ko', 'PC 열어 줘'],
  ['ja', '会議は三時です'],
  ['zh-TW', '請再說一次'],
  ['ru', 'Доброе утро'],
  [undefined, 'OK', '2026-01-31 09:00', 'Vyra Zared 2.0'],
])('%s is told from other languages by a few words', (language, ...texts) => {
  expect(texts.map(knownLanguageOf)).toEqual(texts.map(() => language))
})
