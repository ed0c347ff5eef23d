import { expect, test } from 'vitest'
import { isAllowedExternalUrl } from '../../shared/url-policy.ts'
import { buildSupportMailto, missingSupportFields } from './support-mail.ts'

const mail = (details: string, subject = ' A & B ') => {
  const draft = { category: 'gpu', subject, details } as const
  const url = new URL(buildSupportMailto(draft, { appVersion: ' 1.2 ', platform: null }))
  return { url: url.href, subject: url.searchParams.get('subject'), lines: url.searchParams.get('body')?.split('\n') }
}

test('a question becomes a mail draft', () => {
  const { url, subject, lines } = mail(' It & fails? ')
  expect(isAllowedExternalUrl(url)).toBe(true)
  expect(subject).toBe('[Vyra Zared][gpu] A & B')
  expect(lines).toEqual(['It & fails?', '', '---', 'Category: gpu', 'Diagnostics: Vyra Zared 1.2 • unknown'])
})

test.each([
  ['a'.repeat(1500), 'a'.repeat(1500)],
  ['a'.repeat(1501), `${'a'.repeat(1500)}…`],
  [`a${'😀'.repeat(800)}`, `a${'😀'.repeat(749)}…`],
])('long details are cut between characters', (details, kept) => {
  expect(mail(details).lines?.[0]).toBe(kept)
})

test('blanks fill no field', () => {
  expect(missingSupportFields({ category: 'general', subject: ' ', details: '' })).toEqual(['subject', 'details'])
})
