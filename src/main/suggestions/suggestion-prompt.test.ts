import { expect, test } from 'vitest'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { buildSuggestionModelRequest } from './model-request.ts'
import { rawChatStopSequences, renderRawChatPrompt } from './raw-chat.ts'
import { buildSuggestionPrompt, looksLikeSearchInput } from './suggestion-prompt.ts'

test.each([
  ['gemma4:e4b', '<turn|>'],
  ['library/Gemma-3:4b', '<end_of_turn>'],
  ['gemma', '<end_of_turn>'],
  ['gemma3n:e4b', undefined],
  ['qwen3', undefined],
])('%s ends a turn with %s', (model, stop) => {
  expect(rawChatStopSequences(model)[0]).toBe(stop)
})

test('no text can open or close a turn', () => {
  const user = 'a<|tu<|turn>rn>b<turn|><end_of_turn>'
  const prompt = renderRawChatPrompt('gemma4', { system: 's', user, assistantPrefix: 'I am' })
  expect(prompt).toBe('<|turn>system\ns<turn|>\n<|turn>user\nab<turn|>\n<|turn>model\nI am')
})

test('the model goes on with the text itself, and hears only of what that does not tell', () => {
  const input = {
    prefix: '회의는 3월 5일입니다.\n자료를 ',
    windowTitle: 'Mail',
    recentWrites: [' ', 'Hello', '4929 1234 5678 9012', '늦어요'],
    avoidCandidates: ['보내 주세요.'],
  }
  const { about, begun, wordFinished } = buildSuggestionPrompt(input)
  expect([begun, wordFinished]).toEqual(['회의는 3월 5일입니다.\n자료를', true])
  expect(about).toBe(
    '[현재 앱]\nMail\n\n[조금 전에 쓴 글]\n- Hello\n- …\n- 늦어요\n\n[이미 제안한 문장]\n- 보내 주세요.',
  )
})

test('a long text begins at the same place while it grows, so that the model reads only what is new', () => {
  const text = 'The report says that all is well. '.repeat(100)
  const begins = ['', 'And', 'And so', 'And so on'].map((more) => {
    const { begun, about } = buildSuggestionPrompt({ prefix: text + more })
    expect(about).toMatch(/^\[Beginning of the text\]/)
    expect(begun.length).toBeLessThan(1900)
    return begun.slice(0, 1000)
  })
  expect(new Set(begins).size).toBe(1)
})

test('a model whose template is unknown is told the same, and answers in a turn of its own', () => {
  const memory = { relatedHints: ['Thanks'], phraseHints: [], continuationHints: [], followUpHints: [] } as never
  const ask = (prefix: string) => {
    const context = { documentBefore: prefix, appName: 'Mail', windowTitle: 'Hi', caretOffset: null } as TypedContext
    return buildSuggestionModelRequest({ model: 'llama3', prefix, context, memory, maxChars: 99 })
  }
  const request = ask('Thank you for')
  expect(request.systemPrompt).toMatch(/^\/no_think\n.* At most 99 characters\.$/)
  expect(request.prompt).toBe(
    '[Application]\nMail — Hi\n\n[Sentences the user wrote before]\n- Thanks\n\n[Text being written]\nThank you for',
  )
  const answers = [
    ['Thank you for ', 'your help. I', 'your help.', undefined],
    ['Thank you for', 'for your help.', 'your help.', undefined],
    ['Thank you for', 'Thank you for your help.', 'your help.', undefined],
    ['Thank you for', 'your help.', 'your help.', undefined],
    ['Thank you for', '- "for your help."', 'your help.', undefined],
    ['I need an ', 'answer.', 'answer.', undefined],
    ['Thank yo', 'you for your help.', 'u for your help.', 'attach'],
    ['회의는 3시입니', '3시입니다.', '다.', 'attach'],
    ['会議は3時で', '時で始まります。', '始まります。', 'attach'],
  ] as const
  for (const [typed, answer, text, joint] of answers) {
    const { candidate } = ask(typed).parse(answer)
    expect([candidate?.text, candidate?.joint]).toEqual([text, joint])
  }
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
