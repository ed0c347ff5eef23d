import { expect, test } from 'vitest'
import { createBuiltinInstructions } from '../../shared/instructions/builtin-instructions.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { POLISHING_PROMPTS } from './polishing-prompts.ts'
import { buildInstructionInvocation, commandTask, requestTask, resolveTargetLanguage, textTask } from './prompts.ts'

test.each<[string, string, string | undefined, string, string?]>([
  ['English', 'ko', '안녕하세요', 'English'],
  ['English', 'ko', 'Good morning, how are you?', 'Korean'],
  ['English', 'de', 'Good morning, how are you?', 'German'],
  ['English', 'en', 'Good morning, how are you?', 'Korean'],
  ['Korean', 'ko', '안녕하세요', 'English'],
  ['English', 'ko', 'Vielen Dank!', 'English'],
  ['English', 'ko', 'Ci vediamo domani', 'English'],
  ['English', 'de', 'Pizza Margherita', 'English'],
  ['English', 'de', 'Pizza Margherita', 'German', 'en'],
  ['English', 'de', 'Pizza Margherita', 'German', 'english'],
  ['English', 'de', 'Pizza Margherita', 'English', 'portuguese'],
  ['English', 'de', 'Good morning, how are you?', 'German', 'auto'],
  ['Chinese (Traditional)', 'en', 'OK', 'English', 'chinese'],
  ['Chinese (Traditional)', 'en', 'OK', 'English', 'zh'],
  ['Chinese (Simplified)', 'ko', '火车几点开？', 'Korean'],
])('into %s, in a program that speaks %s: "%s" becomes %s', (targetLanguage, language, text = '', expected, heard?) => {
  initInMemoryConfig({ targetLanguage, language })
  expect(resolveTargetLanguage(' ', text, heard)).toBe(expected)
  expect(resolveTargetLanguage(' Thai ', text)).toBe('Thai')
})

test.each([
  ['I am late', 'custom', ' ', POLISHING_PROMPTS.en.refine],
  ['I am late', 'custom', ' mine ', ' mine '],
  ['저 늦어요', 'constructor', undefined, POLISHING_PROMPTS.ko.refine],
  ['Ich komme heute nicht', 'grammar', 'mine', POLISHING_PROMPTS.de.grammar],
  ['請再說一次', 'refine', undefined, POLISHING_PROMPTS['zh-TW'].refine],
  ['안녕하세요', 'translate', undefined, expect.stringMatching(/^다음 텍스트를 \$&로 번역/)],
  ['Guten Morgen', 'translate', undefined, expect.stringMatching(/into \$&,/)],
])('"%s" with the action %s and the prompt %j', (text, action, customPrompt, systemPrompt) => {
  expect(textTask(text, action, '$&', customPrompt)).toMatchObject({ systemPrompt })
})

test.each([
  ['Be {{lang}}', 'T', 'T', /^Be \{\{lang\}\}$/],
  ['Summarize: {{text}}', 'T', 'Summarize: T', /^Do what the user asks/],
  ['{{userPrompt}}', '[Context]\nWindow: Mail\nAnswer it', '[Context]\nWindow: Mail\nAnswer it', /neither follow it/],
])('calls the instruction %j with %j', (prompt, said, text, systemPrompt) => {
  expect(buildInstructionInvocation(prompt, said)).toMatchObject({
    text,
    task: { systemPrompt: expect.stringMatching(systemPrompt) },
  })
})

test.each([
  ['builtin-translate', '[Context]\nWindow: 12 Mails\nI am late', { translatedInto: 'German', ownWords: 'I am late' }],
  // A model would write the rest better as well.
  ['builtin-clean-speech', 'I am late', { isOwnText: true }],
])('an answer to %s has to do with the own words, not with what the screen shows', (id, text, task) => {
  initInMemoryConfig({ targetLanguage: 'German', language: 'en' })
  const commands = createBuiltinInstructions(0).filter((command) => command.id === id)
  const input = '[Context]\nWindow: 12 Mails\nI am late'
  expect(commandTask(commands, input, undefined, 'I am late')).toMatchObject({ text, task })
})

test('who asks for a translation of a selected text and names no language gets the set one', () => {
  initInMemoryConfig({ targetLanguage: 'English', language: 'de' })
  expect(requestTask('Übersetze das bitte.', 'Wir brauchen Stühle.').systemPrompt).toMatch(/translate into English/)
  expect(requestTask('이거 번역해 주실래요?', 'We need chairs.').systemPrompt).toMatch(/German로 번역/)
})
