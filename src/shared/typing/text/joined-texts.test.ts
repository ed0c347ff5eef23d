import { expect, test } from 'vitest'
import { joinTexts } from './joined-texts.ts'

test.each([
  [['Hello there.', '', ' And you?'], 'Hello there. And you?'],
  [['회의는 내일', '시작합니다.'], '회의는 내일 시작합니다.'],
  [['今日は晴れです。', '明日は', '雨です。'], '今日は晴れです。明日は雨です。'],
  [['สวัสดีครับ', 'ขอบคุณครับ'], 'สวัสดีครับ ขอบคุณครับ'],
])('%j is one text', (pieces, text) => {
  expect(joinTexts(pieces)).toBe(text)
})
