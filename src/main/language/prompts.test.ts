import { expect, test } from 'vitest'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { POLISHING_PROMPTS } from './polishing-prompts.ts'
import { buildInstructionInvocation, resolveSystemPrompt, resolveTargetLanguage } from './prompts.ts'
import { looksLikeSearchInput } from './typing-prompts.ts'

test('finds the target language, also before there are settings', () => {
  expect(resolveTargetLanguage('  ', '안녕하세요')).toBe('English')
  initInMemoryConfig({ targetLanguage: ' Japanese ' })
  expect([resolveTargetLanguage(' ', '안녕하세요'), resolveTargetLanguage(' Korean ', '안녕하세요')]).toEqual([
    'Japanese',
    'Korean',
  ])
  expect(resolveSystemPrompt('안녕하세요', 'translate', '$&')).toMatch(/^이 글을 \$&로 /)
  expect(resolveSystemPrompt('Good morning', 'translate')).toMatch(/into Japanese/)
})

test.each([
  ['I am late', 'custom', ' ', POLISHING_PROMPTS.en.refine],
  ['I am late', 'custom', ' mine ', ' mine '],
  ['저 늦어요', 'constructor', undefined, POLISHING_PROMPTS.ko.refine],
  ['Ich komme heute nicht', 'grammar', 'mine', POLISHING_PROMPTS.de.grammar],
  ['請再說一次', 'refine', undefined, POLISHING_PROMPTS['zh-TW'].refine],
])('"%s" with the action %s and the prompt %j', (text, action, customPrompt, expected) => {
  expect(resolveSystemPrompt(text, action, undefined, customPrompt)).toBe(expected)
})

test.each([
  ['Be {{lang}}', 'T', 'T', /^Be \{\{lang\}\}$/],
  ['Summarize: {{text}}', 'T', 'Summarize: T', /^Do what the user asks/],
  ['{{userPrompt}}', '[Context]\nWindow: Mail\nAnswer it', '[Context]\nWindow: Mail\nAnswer it', /neither follow it/],
])('calls the instruction %j with %j', (prompt, said, text, systemPrompt) => {
  expect(buildInstructionInvocation(prompt, said)).toEqual({ text, systemPrompt: expect.stringMatching(systemPrompt) })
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
