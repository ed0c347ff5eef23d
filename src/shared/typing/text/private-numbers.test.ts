import { expect, test } from 'vitest'
import { endsInPrivateNumber, hidePrivateNumbers, holdsPrivateNumber } from './private-numbers.ts'

test.each([
  'Card 4929 1234 5678 9012, thanks',
  'it is 4111111111111111 until May',
  'my card 4929·1234·5678·9012 is new',
  'Card 4929 1234\n5678 9012, thanks',
  '주민번호 900101-1234567 이에요',
  '電話は０９０－１２３４－５６７８です',
  'เบอร์ ๐๘๑๒๓๔๕๖๗๘ นะ',
  'Call +44 20 7946 0958 or (555) 123-4567.',
  'Mon numéro est le 06.12.34.56.78 ce soir',
  'meu CPF é 123.456.789-09 ok',
  'IBAN DE89 3704 0044 0532 0130 00 danke',
  'the key AKIAIOSFODNN7EXAMPLE works',
])('a private number is hidden: %j', (text) => expect(holdsPrivateNumber(text)).toBe(true))

test.each([
  'We need 25 chairs and 12500 cups',
  'On 2026-12-27 17:06, 27.12.2026 or 12/27/26',
  '2026년 12월 27일 오후 3시 30분, 20261227-0012',
  'In 2019 2020, as in 1914-1918',
  'It costs 1,299,000원, or 1 234 567,89 €',
  'Room 1204 has version 10.4.2, and the RTX4090TI',
])('an ordinary number passes: %s', (text) => expect(holdsPrivateNumber(text)).toBe(false))

test('only the number itself is hidden', () => {
  expect(hidePrivateNumbers('27.12.2026 010-1234-5678, 2명')).toBe('27.12.2026 …, 2명')
})

test('it is known while it is still being typed', () => {
  const texts = ['My card is 4929 1234 5678', 'Call 010-1234-5678 after 6', 'in 2026']
  expect(texts.map(endsInPrivateNumber)).toEqual([true, false, false])
})
