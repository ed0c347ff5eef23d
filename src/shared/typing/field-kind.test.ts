import { expect, test } from 'vitest'
import { isFieldForCodes, SECRET_LABEL } from './field-kind.ts'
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
    'Anmeldename',
    'เลขที่บัญชี',
    'Passport',
    'Credit card',
    'DNI',
  ]
  expect(labels.filter((controlName) => !isForCodes({ controlName }))).toEqual([])
  const ids = ['userId', 'login_email', 'otp-1', 'website url', 'cardNumber', 'cardno', 'cc-csc', 'phone1', 'IBAN']
  expect(ids.filter((controlId) => !isForCodes({ controlId }))).toEqual([])
})

test('labels tell of secrets that a field shows', () => {
  const labels = [
    'Show password',
    '비밀번호 확인',
    '暗証番号',
    'Secret Recovery Phrase',
    'Sicherheitsfrage',
    '복구 문구',
    '패스워드',
    'Clave',
    'WLAN-Schlüssel',
    'Clé de sécurité',
    'Access token',
    'PW',
  ]
  expect(labels.filter((label) => !SECRET_LABEL.test(label))).toEqual([])
  expect(['Palabras clave', 'Desenhar', '암호화'].filter((label) => SECRET_LABEL.test(label))).toEqual([])
})

test('where people write words, those are no address or code, whatever the label says', () => {
  const fields = [
    { controlName: 'Reply to this email', text: 'Dear Anna' },
    { controlName: '이메일 작성', text: '안녕하세요 김 대리님' },
    { controlName: 'メールの本文', text: 'お世話になっております' },
    { controlId: 'email-subject', text: 'The new plan' },
    { controlName: 'emails.txt', text: 'two\nlines' },
    { controlName: 'Microphone test' },
  ]
  expect(fields.filter(isForCodes)).toEqual([])
})
