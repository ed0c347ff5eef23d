import { expect, test } from 'vitest'
import { redactPII, redactPIIMessages, rehydrateText } from './redaction.ts'

test.each([
  ['010-1234-5678', '010-****-5678'],
  ['전화 01012345678입니다', '전화 010-****-5678입니다'],
  ['번호는010 123 4567', '번호는010-****-4567'],
  ['id01012345678', 'id01012345678'],
  ['900101 1234567', '900101-*******'],
  ['1234 5678 9012 3456', '1234-****-****-3456'],
  ['123-45-6789', '***-**-6789'],
  ['352-12-34567', '352-******-34567'],
  ['ab@example.com과 abc@example.com.', 'a*@example.com과 ab***@example.com.'],
])('masks %s', (text, masked) => {
  expect(redactPII(text).redactedText).toBe(masked)
})

test('restores placeholders in a reply, however often they occur, and nothing else', () => {
  const text = '[REDACTED_EMAIL_1] a@b.co, a@b.co, 010-1234-5678'
  const { redactedText, tokens, matchedCategories } = redactPII(text, 'tokenize')
  expect(redactedText).toBe('[REDACTED_EMAIL_1] [REDACTED_EMAIL_2], [REDACTED_EMAIL_3], [REDACTED_PHONE_NUMBER_1]')
  expect(matchedCategories).toEqual(['전화번호', '이메일'])
  expect(rehydrateText(`${redactedText} [REDACTED_EMAIL_2] [redacted_email_2]`, tokens)).toBe(
    `${text} a@b.co [redacted_email_2]`,
  )
})

test('numbers the placeholders of a chat through', () => {
  const chat = [
    { role: 'user', content: 'a@b.co' },
    { role: 'user', content: '' },
    { role: 'user', content: 'c@d.co' },
  ]
  const { messages, tokens, redactionCount } = redactPIIMessages(chat)
  expect(messages.map(({ content }) => content)).toEqual(['[REDACTED_EMAIL_1]', '', '[REDACTED_EMAIL_2]'])
  expect(tokens).toEqual({ '[REDACTED_EMAIL_1]': 'a@b.co', '[REDACTED_EMAIL_2]': 'c@d.co' })
  expect(redactionCount).toBe(2)
})

test.each(['a.', 'a@', 'a@b-', '1234-', '0101234567', 'a@b.co ', '[REDACTED_EMAIL_1'])(
  'takes a megabyte of "%s" in its stride',
  (piece) => {
    const text = piece.repeat(1_000_000 / piece.length)
    const { user } = process.cpuUsage()
    const { redactedText, tokens } = redactPII(text, 'tokenize')
    expect(rehydrateText(redactedText, tokens)).toBe(text)
    expect(process.cpuUsage().user - user).toBeLessThan(30_000_000)
  },
)
