import { expect, test } from 'vitest'
import { initInMemoryConfig } from '../settings/config-service.ts'
import {
  BASE_SYSTEM_PROMPTS,
  buildInstructionInvocation,
  FREE_PROMPT_SYSTEM_PROMPT,
  resolveSystemPrompt,
  resolveTargetLanguage,
} from './prompts.ts'
import { buildAssistantPrefix, formatAge, looksLikeSearchInput } from './typing-prompts.ts'

test('finds the target language, also before there are settings', () => {
  expect(resolveTargetLanguage('  ')).toBe('English')
  initInMemoryConfig({ targetLanguage: ' Japanese ' })
  expect([resolveTargetLanguage(' '), resolveTargetLanguage(' Korean ')]).toEqual(['Japanese', 'Korean'])
  expect(resolveSystemPrompt('translate', '$&')).toMatch(/^다음 텍스트를 \$&로 번역해주세요\.\n/)
})

test.each([
  ['custom', ' ', BASE_SYSTEM_PROMPTS.refine],
  ['custom', ' mine ', ' mine '],
  ['constructor', undefined, BASE_SYSTEM_PROMPTS.refine],
  ['grammar', 'mine', BASE_SYSTEM_PROMPTS.grammar],
])('the action %s with the prompt %j', (action, customPrompt, expected) => {
  expect(resolveSystemPrompt(action, undefined, customPrompt)).toBe(expected)
})

test.each([
  ['Be {{lang}}', { text: 'T', systemPrompt: 'Be {{lang}}' }],
  ['Summarize: {{text}}', { text: 'Summarize: T' }],
  ['{{userPrompt}}', { text: 'T', systemPrompt: FREE_PROMPT_SYSTEM_PROMPT }],
])('calls the instruction %j', (prompt, expected) => {
  expect(buildInstructionInvocation(prompt, 'T')).toEqual(expected)
})

test.each([
  ['강남 맛집', 'Google', true],
  ['강남 맛집?', 'Google', false],
  ['a/b', 'Google', false],
  ['x'.repeat(61), 'Google', false],
  ['강남 맛집', 'Notes', false],
])('%s in %s is a search: %s', (text, windowTitle, expected) => {
  expect(looksLikeSearchInput({ windowTitle }, text)).toBe(expected)
})

test('describes an age and puts the last sentence on the model', () => {
  expect([59_999, 60_000, 90_000, 150_000].map(formatAge)).toEqual(['방금', '1분 전', '2분 전', '3분 전'])
  const writing = { currentSentence: '', lastSentence: '감사합니다.', mode: 'next-sentence' } as const
  expect(buildAssistantPrefix(writing, '감사합니다.\n  ')).toBe('감사합니다.\n')
  expect(buildAssistantPrefix({ ...writing, currentSentence: '회의는' }, '회의는 ')).toBe('회의는')
})
