import { expect, test } from 'vitest'
import {
  buildDefaultRules,
  findRuleMatch,
  matchKeyword,
  migrateLegacyDefaultRules,
  prefixKeywords,
} from './zared-command-policy.ts'

let id = 0
const defaults = buildDefaultRules(() => String(id++))

test.each([
  ['번역해줘 안녕하세요', 'builtin-translate', '안녕하세요'],
  ['번역해 줘, 회의 자료 보냈습니다.', 'builtin-translate', '회의 자료 보냈습니다.'],
  ['영어로 번역해 줘 안녕', 'builtin-translate', '안녕'],
  ['Summarize this: the meeting went well', 'builtin-summarize', 'the meeting went well'],
  ['번역해줘!', undefined, undefined],
  ['번역해줘요 이거', undefined, undefined],
  ['요약 보고서 첨부해서 보내드립니다', undefined, undefined],
])('%j asks for %s', (text, instructionId, cleanedText) => {
  const match = findRuleMatch(text, defaults)
  expect([match?.rule.instructionId, match?.cleanedText]).toEqual([instructionId, cleanedText])
})

test.each([
  ['안녕하세요, 번역해줘', '번역해줘', 'suffix', '안녕하세요'],
  ['안녕하세요 번역해줘.', '번역해줘', 'suffix', undefined],
  ['이거 번역 부탁해', '번역', 'contains', '이거 부탁해'],
  ['번역가에게', '번역', 'contains', '가에게'],
  ['İ 번역 이거', '번역', 'contains', 'İ 이거'],
] as const)('finds in %j the keyword %s (%s)', (text, keyword, mode, rest) => {
  expect(matchKeyword(text, keyword, mode)).toEqual({ matched: rest !== undefined, cleanedText: rest ?? text })
})

test('the lower priority number wins; disabled rules are not tried', () => {
  const rule = (priority: number, enabled: boolean) => ({
    id: String(priority),
    instructionId: String(priority),
    keywords: prefixKeywords(['go']),
    enabled,
    priority,
  })
  expect(findRuleMatch('go on', [rule(2, true), rule(1, true), rule(0, false)])?.rule.id).toBe('1')
})

test('renews the wording of defaults that the user left alone', () => {
  const legacy = { id: 'a', instructionId: 'builtin-summarize', enabled: false, priority: 7 }
  const untouched = { ...legacy, keywords: prefixKeywords(['요약해줘', '요약', 'summarize']) }
  const touched = { ...legacy, keywords: prefixKeywords(['요약', '요약해줘', 'summarize']) }
  const { rules, migrated } = migrateLegacyDefaultRules([untouched, touched])
  expect(migrated).toBe(1)
  expect(rules).toEqual([{ ...legacy, keywords: defaults[1]?.keywords }, touched])
})
