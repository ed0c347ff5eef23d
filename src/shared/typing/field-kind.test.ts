import { expect, test } from 'vitest'
import { isFieldForCodes } from './field-kind.ts'
import { emptyFocusSnapshot } from './focus-snapshot.ts'

const isForCodes = (field: { controlName?: string; controlId?: string; text?: string }) =>
  isFieldForCodes({ ...emptyFocusSnapshot('', 0), textSource: 'value', ...field })

test('fields for addresses, names and codes are known by their label or their name', () => {
  const labels = [
    'E-mail',
    '이메일 주소',
    '아이디',
    'Address and search bar',
    'Benutzername',
    'Verification code',
    'Correo',
  ]
  expect(labels.filter((controlName) => !isForCodes({ controlName }))).toEqual([])
  const ids = ['userId', 'login_email', 'otp-1', 'website url']
  expect(ids.filter((controlId) => !isForCodes({ controlId }))).toEqual([])
})

test('where people write, they have their words corrected', () => {
  const labels = ['Message Body', '메일 제목', '메시지 입력', 'Comment', 'Search', 'Name', 'Notizen', '댓글']
  expect(labels.filter((controlName) => isForCodes({ controlName }))).toEqual([])
  expect(isForCodes({ controlName: 'emails.txt', text: 'two\nlines' })).toBe(false)
})
