import { expect, test } from 'vitest'
import {
  composeInstructionPipelinePrompt,
  parseActiveInstructionIds,
  renderInstruction,
} from './instruction-template.ts'

test.each([
  ['Translate into {{targetLanguage}}', { system: 'Translate into English', user: '{{text}} $&', userSlot: null }],
  ['{{text}}/{{userPrompt}}', { user: '{{text}} $&/{{text}} $&', userSlot: 'text' }],
  ['{{userPrompt}} in {{targetLanguage}}', { user: '{{text}} $& in English', userSlot: 'userPrompt' }],
  [
    '{{ text }}{{a}}{{a}}',
    { system: '{{ text }}{{a}}{{a}}', user: '{{text}} $&', userSlot: null, unresolved: [' text ', 'a'] },
  ],
])('renders %j', (prompt, expected) => {
  expect(renderInstruction(prompt, { text: '{{text}} $&' })).toEqual({ unresolved: [], ...expected })
})

test.each([
  [' a, b ,a,,c ', ['a', 'b', 'c']],
  [
    [' a', 3, 'a', 'b'],
    ['a', 'b'],
  ],
  [null, []],
  [',', []],
])('reads the selection %j', (raw, ids) => {
  expect(parseActiveInstructionIds(raw)).toEqual(ids)
})

test('joins several instructions in the language of the text, and leaves a single one as it is', () => {
  expect(composeInstructionPipelinePrompt([], '')).toBe('')
  expect(composeInstructionPipelinePrompt([' {{text}} '], '')).toBe(' {{text}} ')
  const steps = (text: string) =>
    composeInstructionPipelinePrompt([' Sum up {{text}} ', '{{userPrompt}}'], text).split('\n\n').slice(1)
  expect(steps('안녕')).toEqual(['1. Sum up 입력된 텍스트', '2. 입력된 텍스트'])
  expect(steps('Hallo')).toEqual(['1. Sum up the text', '2. the text'])
})
