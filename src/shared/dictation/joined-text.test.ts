import { expect, test } from 'vitest'
import { joinedTo } from './joined-text.ts'

test.each([
  ['See you at nine.', 'Bring the contract.', ' Bring the contract.'],
  ['Dear Anna,', 'thank you', ' thank you'],
  ['I will', 'call you', ' call you'],
  ['보냈습니다.', '내일 뵙겠습니다.', ' 내일 뵙겠습니다.'],
  ['', 'Hello', 'Hello'],
  ['nine. ', 'Bring', 'Bring'],
  ['nine.\n', 'Bring', 'Bring'],
  ['She said "', 'hello', 'hello'],
  ['She said "hello"', 'and left.', ' and left.'],
  ["I don't say 'yes'", 'to that.', ' to that.'],
  ['Hello', ', Anna', ', Anna'],
  ['行きます。', '明日', '明日'],
  ['هل أنت هنا؟', 'نعم.', ' نعم.'],
  ['docs/', 'readme', 'readme'],
  ['Hola.', '¿Vienes mañana?', ' ¿Vienes mañana?'],
  ['Sie sagte:', '„Ja.“', ' „Ja.“'],
  ['Es kostet 5 €', 'pro Kind.', ' pro Kind.'],
  ['See you 👍', 'Bring', ' Bring'],
  ['„Guten Morgen“', 'sagte sie.', ' sagte sie.'],
  ['Sie sagte: „', 'Guten Morgen.', 'Guten Morgen.'],
  ['Elle a dit « oui »', 'et voilà.', ' et voilà.'],
  ['Dear Ms Weber,\n\n', 'We object.', 'We object.'],
  ['‘That’s all’', 'he said.', ' he said.'],
  ['', 'npm install fails.', 'npm install fails.'],
  ['ขอบคุณครับ', 'เจอกันพรุ่งนี้', ' เจอกันพรุ่งนี้'],
  ['Hẹn gặp nhé'.normalize('NFD'), 'chị Hương.', ' chị Hương.'],
])('after "%s" a dictated "%s" is written "%s"', (before, text, written) => {
  expect(joinedTo({ before, after: '' }, text)).toBe(written)
})

test.each([
  ['The invoice is due.', 'Call me. '],
  [' The invoice is due.', 'Call me.'],
  ['\nYours', 'Call me.'],
  ['', 'Call me.'],
])('before "%s" it is written "%s"', (after, written) => {
  expect(joinedTo({ before: '', after }, 'Call me.')).toBe(written)
})

test.each([
  ['Ask ', ' about it', 'Martin Weber'],
  ['Ask ', ', please', 'Martin Weber'],
  ['Ask ', ' Anna knows.', 'Martin Weber.'],
  ['Write "', '" on it', 'Martin Weber.'],
  ["Don't write '", "'", 'Martin Weber.'],
])('between "%s" and "%s" a full stop is written only at a sentence’s end', (before, after, written) => {
  expect(joinedTo({ before, after }, 'Martin Weber.')).toBe(written)
})

test.each([
  ['Budget meeting.', 'Budget meeting'],
  ['Wo ist Anna?', 'Wo ist Anna?'],
  ['Call me. I am late.', 'Call me. I am late.'],
  ['予算会議。', '予算会議'],
])('in a field for a name or a search "%s" is written "%s"', (dictated, written) => {
  expect(joinedTo({ before: '', after: '', isShort: true }, dictated)).toBe(written)
})

test('nothing stands between a dictated text and the end of a German quotation', () => {
  expect(joinedTo({ before: 'Sie sagte: „', after: '“' }, 'Guten Morgen.')).toBe('Guten Morgen.')
})
