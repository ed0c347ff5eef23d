import { expect, test } from 'vitest'
import { endsInPrivateNumber, hidePrivateNumbers, holdsPrivateNumber } from './private-numbers.ts'

test.each([
  'Card 4929 1234 5678 9012, thanks',
  'it is 4111111111111111 until May',
  '제 번호는 010-1234-5678 입니다',
  '전화 1588-1234 로 주세요',
  '주민번호 900101-1234567 이에요',
  '국민은행 123456-04-123456 으로 보내 주세요',
  '電話は０９０－１２３４－５６７８です',
  '身份证 11010519491231002X 是我的',
  'Call +44 20 7946 0958 or (555) 123-4567.',
  'Ruf mich an: 030 1234567 bitte',
  'Mon numéro est le 06 12 34 56 78 ce soir',
  'meu CPF é 123.456.789-09 ok',
  'mi DNI es 12345678Z y ya',
  'SSN 078-05-1120 is mine',
  'IBAN DE89 3704 0044 0532 0130 00 danke',
  'to GB29NWBK60161331926819 please',
  'passport M12345678 expires',
  '인증번호는 482913 입니다',
  'G-482913 is your verification code',
  'Ваш код: 4829 никому',
  '验证码482913，请勿泄露',
  '口座番号1234567です',
  '비밀번호는 4821이야',
  'mot de passe 48213 merci',
  'เบอร์ ๐๘๑๒๓๔๕๖๗๘ นะ',
  'my card 4929·1234·5678·9012 is new',
  '010-1234-5678 개통했어요',
  'order by phone 010-1234-5678 now',
  'mi DNI es 12.345.678 gracias',
  'Meine Steuer-ID ist 12 345 678 901 ja',
  'Steuernummer 21/815/08150 bitte',
  'Personalausweisnummer: L01X00T47 ok',
  'The CVC 123 is on the back',
  '카드 보안 코드 123 이에요',
  'Kreditkarte gültig bis 04/27 ja',
  'Call me tonight at 555-0123 please',
  '電話は12-3456です',
  'Order 4111111111111111 is my card',
  '주문번호 124-81-00998 사업자예요',
  'Die PIN lautet 1984',
  '4821 is the door code',
  'password: hunter2024!',
  'the key AKIAIOSFODNN7EXAMPLE works',
  'mật khẩu là 48213 nhé',
  'паспорт 4510 123456 выдан',
  'Liga para (11) 91234-5678 amanhã',
  'A conta bancária 532013, por favor',
])('a private number is seen: %s', (text) => expect(holdsPrivateNumber(text)).toBe(true))

test.each([
  'We need 25 chairs and 12500 cups',
  'In 2026 and 2027, as in 1914-1918',
  'On 2026-12-27 17:06, 27.12.2026 or 12/27/26',
  '2026년 12월 27일 오후 3시 30분',
  'It costs 1,299,000원, or 1 234 567,89 €',
  'It costs $1234567890 or 500000000원',
  'Pi is 3.14159265358 and this is version 10.2.33',
  'The server is 192.168.100.101 now',
  'The code has 25000 lines',
  '우리 팀은 120명이고 예산은 3,500만 원입니다',
  'The sets ended 21-19 19-21 21-15 today',
  '주문번호 20261227-0012 발송했습니다',
  'The ZIP code 94105 is San Francisco',
  'código postal 28013 Madrid',
  '에러 코드 1234 가 떠요',
  'The verification took 1250 ms',
  'ปี ๒๕๖๙ มี file_2026_12',
  'In 2026 we had 12,500 visitors',
  'Das Land hat 12.345.678 Einwohner',
  'The ticket is valid until 12/27 in room 123',
  'The RTX4090TI and the WH1000XM4 are here',
  '01\n02\n03\n04\n05',
  '1200\n1300\n1400\n1500',
  'In 2019 2020\n12 people came',
  '27.12.2026\n28.12.2026, 10:30-11:30\n12:30-13:30',
  'The new security code 2026 for buildings',
  'My library card expires 12/27',
  'The ID card RTX4090TI is sold out',
  'Room 1204 has version 10.4.2.1187',
  'The credit card bill of 1.250,00 € is due 12/27',
  '비밀번호를 2026년에 바꿨고 8자 이상이에요',
  'Call me on 12/27 at 10:30, the office is open 0900-1700',
  '電話は15:30にお願いします',
  'Der Pass kostet 37,50 Euro und gilt bis 27.12.2036',
])('an ordinary number passes: %s', (text) => expect(hidePrivateNumbers(`${text}.`)).toBe(`${text}.`))

test.each([
  'Card 4929 1234\n5678 9012, thanks',
  'Card 4929-1234-\n5678-9012, thanks',
  'Card 4929 1234 5678\n9012, thanks',
  '제 번호는 010-\n1234-5678 입니다',
  'Call +44 20\n7946 0958 now',
  'IBAN DE89 3704 0044\n0532 0130 00 danke',
])('a number is hidden whole that goes on in the next line: %j', (text) =>
  expect(hidePrivateNumbers(text)).toMatch(/^\D+$/),
)

test('nobody sees a number that is still being typed', () => {
  const typed = 'My card is 4929 1234 5678 9012'
  const shown = Array.from(typed, (_, index) => hidePrivateNumbers(typed.slice(0, index + 1)))
  expect(shown.findLast((text) => /\d/.test(text))).toBe('My card is 4929 ')
  expect(hidePrivateNumbers('Call 010-1234-5678 after 6')).toBe('Call … after 6')
  expect(hidePrivateNumbers('482913')).toBe('…')
  expect([typed, 'See you at 5', 'in 2026'].map(endsInPrivateNumber)).toEqual([true, false, false])
})
