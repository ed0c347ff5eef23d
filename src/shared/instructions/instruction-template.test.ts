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

test('joins several instructions and leaves a single one as it is', () => {
  expect(composeInstructionPipelinePrompt([])).toBe('')
  expect(composeInstructionPipelinePrompt([{ name: 'a', prompt: ' {{text}} ' }])).toBe(' {{text}} ')
  const prompt = composeInstructionPipelinePrompt([
    { name: '요약', prompt: ' {{text}}를 요약 ' },
    { name: '번역', prompt: '{{userPrompt}}' },
  ])
  expect(prompt.split('\n\n').slice(2)).toEqual([
    expect.stringMatching(/출력하세요\.$/),
    '',
    '[1단계: 요약]\n입력된 텍스트를 요약',
    '[2단계: 번역]\n입력된 텍스트',
  ])
})
