import { expect, test } from 'vitest'
import { isFieldForCodes } from './field-kind.ts'
import { emptyFocusSnapshot } from './focus-snapshot.ts'

const isForCodes = (field: { controlName?: string; controlId?: string; text?: string }) =>
  isFieldForCodes({ ...emptyFocusSnapshot('', 0), textSource: 'value', ...field })

test('fields for addresses, names, codes and private numbers are known by their label or their name', () => {
  const labels = [
    'E-mail',
    '이메일 주소',
    '아이디',
    'Address and search bar',
    'Benutzername',
    'Verification code',
    'Correo',
    'Код подтверждения',
    'Bestätigungscode',
    'User name',
    'Card number',
    '카드번호',
    'カード番号',
    '信用卡号',
    'Número de tarjeta',
    'Numéro de carte',
    'Kartennummer',
    'Número do cartão',
    'Номер карты',
    'หมายเลขบัตร',
    'Số thẻ',
    '계좌번호',
    'Kontonummer',
    'IBAN',
    'Compte bancaire',
    '주민등록번호',
    'Passport number',
    'Ausweisnummer',
    'ИНН',
    'Phone *',
    '휴대폰 번호',
    '電話番号',
    'Numéro de téléphone',
    'Điện thoại',
    'Show password',
    '비밀번호 확인',
    '暗証番号',
    'Anmeldename',
    'เลขที่บัญชี',
    'Secret Recovery Phrase',
    'Sicherheitsfrage',
    '복구 문구',
  ]
  expect(labels.filter((controlName) => !isForCodes({ controlName }))).toEqual([])
  const ids = ['userId', 'login_email', 'otp-1', 'website url', 'cardNumber', 'cardno', 'cc-csc', 'phone1', 'IBAN']
  expect(ids.filter((controlId) => !isForCodes({ controlId }))).toEqual([])
})

test('where people write, they have their words corrected', () => {
  const labels = [
    'Message Body',
    '메일 제목',
    '메시지 입력',
    'Comment',
    'Search',
    'Name',
    'Notizen',
    '댓글',
    'Compte rendu',
    'Account notes',
    'Длинный ответ',
    'Pinnwand',
    'Microphone test',
    'Discard reason',
    '카드 설명',
    'カードの説明',
    'Descripción de la tarjeta',
    'Card title',
    'Palabras clave',
  ]
  expect(labels.filter((controlName) => isForCodes({ controlName }))).toEqual([])
  expect(['email-subject', 'cardDescription'].filter((controlId) => isForCodes({ controlId }))).toEqual([])
  expect(isForCodes({ controlName: 'emails.txt', text: 'two\nlines' })).toBe(false)
})
