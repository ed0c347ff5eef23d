import { expect, test } from 'vitest'
import { redactPII } from '../language/redaction.ts'
import { answerSupportQuestion } from './support-answers.ts'
import { buildSupportTicket } from './support-ticket.ts'

const mask = (text: string) => redactPII(text, 'mask').redactedText

test.each([
  ['마이크 속도가 이상해요', 'open_audio_settings'],
  ['How do I use my GPU?', 'open_stt_settings'],
  ['', undefined],
])('%s leads to %s', (question, suggestedAction) => {
  expect(answerSupportQuestion(question).suggestedAction).toBe(suggestedAction)
})

test('a ticket has its defaults, and nobody’s personal data', () => {
  expect(buildSupportTicket({ subject: '', category: '' }, 1000, mask)).toEqual({
    id: 'tkt_1000',
    userId: 'user_local',
    customerEmail: 'support@vyra.example',
    category: 'general',
    priority: 'normal',
    status: 'open',
    subject: '고객 지원 문의',
    description: '',
    slaDueAt: 86_401_000,
    createdAt: 1000,
    updatedAt: 1000,
  })

  const personal = 'ann.example@example.com'
  const ticket = buildSupportTicket(
    { subject: personal, description: personal, diagnosticsSnapshot: { recentErrors: [{ message: personal, at: 1 }] } },
    0,
    mask,
  )
  expect(JSON.stringify(ticket)).not.toContain(personal)
  expect(ticket.diagnostics?.recentErrors?.[0]?.at).toBe(1)
})
