import { expect, test } from 'vitest'
import { isAllowedExternalUrl } from '../../shared/url-policy.ts'
import { buildSupportMailto, missingSupportFields } from './support-mail.ts'

const mail = (details: string, platform = 'linux') => {
  const draft = { category: 'gpu', subject: ' A & B ', details } as const
  const { url, isWhole } = buildSupportMailto(draft, { appVersion: ' 1.2 ', platform: null }, platform)
  const { searchParams } = new URL(url)
  return { url, isWhole, subject: searchParams.get('subject'), lines: searchParams.get('body')?.split('\n') ?? [] }
}

test('a question becomes a mail draft', () => {
  const { url, subject, lines } = mail(' It & fails? ')
  expect(isAllowedExternalUrl(url)).toBe(true)
  expect(subject).toBe('[Vyra Zared][gpu] A & B')
  expect(lines).toEqual(['It & fails?', '', '---', 'Category: gpu', 'Diagnostics: Vyra Zared 1.2 • unknown'])
})

test.each([
  ['win32', 'a', 1700, 2081],
  ['win32', '가', 180, 2081],
  ['darwin', '가', 800, 8192],
  ['linux', '😀', 600, 8192],
])('on %s a draft holds as many "%s" as a link can', (platform, character, least, longest) => {
  const { url, isWhole, lines } = mail(character.repeat(5000), platform)
  expect(url.length).toBeLessThanOrEqual(longest)
  expect(isWhole).toBe(false)
  expect(lines[0]).toMatch(new RegExp(`^(${character}){${least},}…$`, 'u'))
  expect(lines).toHaveLength(5)
  expect(mail(character.repeat(least), platform).isWhole).toBe(true)
})

test('blanks fill no field', () => {
  expect(missingSupportFields({ category: 'general', subject: ' ', details: '' })).toEqual(['subject', 'details'])
})
