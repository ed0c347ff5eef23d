import { expect, test } from 'vitest'
import { requestedText } from './requested-text.ts'

const source = 'The delivery of 25 chairs will be late.\n\nWe will send new dates.'
const translate = (language: string) => ({
  source,
  instruction: `Translate this text into ${language}, naturally and exactly. Write only the translation.`,
  language,
  isEqual: true,
})
const rewrite = { source, instruction: 'Write this text anew in a formal business style.' }

test.each([
  [
    'Sure! Here\'s the translation:\n\n"La livraison de 25 chaises aura du retard."',
    'La livraison de 25 chaises aura du retard.',
    'French',
  ],
  ['다음은 번역입니다:\n\n의자 25개의 배송이 늦어집니다.', '의자 25개의 배송이 늦어집니다.', 'Korean'],
  ['Die Lieferung von fünfundzwanzig Stühlen verspätet sich.', undefined, 'German'],
])('the translation is taken, without what is said around it: %j', (answer, text, language) => {
  expect(requestedText(translate(language), answer)).toBe(text ?? answer)
})

test.each([
  [
    "The delivery is late.\n\nA fresh timetable follows.\n\nLet me know if you'd like any changes!",
    'The delivery is late.\n\nA fresh timetable follows.',
  ],
  [
    'Here\'s an edited version with improved clarity:\n\n"The delivery is late."\n\nI made several changes:\n- It is shorter.\n\nThe end.',
    'The delivery is late.',
  ],
  ['Note: the delivery is late.', 'Note: the delivery is late.'],
  ['Here are the new dates: May 3 and 4.', 'Here are the new dates: May 3 and 4.'],
])('of a text written anew all paragraphs stay: %j', (answer, text) => {
  expect(requestedText(rewrite, answer)).toBe(text)
})

test('a person may order the very words', () => {
  const toQuote = 'Replace it by: We will see you at the station.'
  const request = { source, instruction: `Do this with the text that the user sends: ${toQuote}`, toQuote }
  const answer = 'We will see you at the station.'
  expect(requestedText(request, answer)).toBe(answer)
  expect(requestedText(request, request.instruction)).toBeNull()
})

test.each([
  ['nothing', translate('German'), ' '],
  ['a refusal', translate('German'), "I'm sorry, but I can't assist with that."],
  ['the instruction', translate('German'), 'Translate this text into German, naturally and exactly.'],
  ['a part of it', translate('German'), 'Write only the translation.'],
  ['another language', translate('German'), 'La livraison de 25 chaises aura du retard.'],
  ['the same text', translate('German'), source],
  [
    'a talk about it',
    { ...translate('French'), source: 'Ich komme um drei.' },
    "J'arrive à trois heures. En français, on peut dire aussi que je viens, mais la forme la plus naturelle est celle-ci, et elle est employée dans la conversation.",
  ],
  ['another number', translate('German'), 'Die Lieferung von 35 Stühlen verspätet sich.'],
  [
    'a meeting that never was',
    {
      source: 'Tom paints the kitchen on Monday, and Ann buys the colour. '.repeat(9),
      instruction: 'Write the minutes.',
    },
    'Quarterly revenue exceeded expectations. Stakeholders approved marketing budgets, hired consultants, discussed infrastructure migration, and scheduled several workshops concerning customer retention strategies.',
  ],
])('%s is refused', (_what, request, answer) => {
  expect(requestedText(request, answer)).toBeNull()
})

test.each([
  ['It is at 11 pm in room 12.', 'Um 23 Uhr in Raum 12.', 'German'],
  ['이익은 350만 원입니다.', 'The profit is 3.5 million won.', 'English'],
  ['Half past three, and bring 1,250 euros.', 'Um 15:30 Uhr, und bring 1.250 Euro mit.', 'German'],
])('numbers may be written as the language does: %s', (text, answer, language) => {
  expect(requestedText({ ...translate(language), source: text }, answer)).toBe(answer)
})
