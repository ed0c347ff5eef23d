import { expect, test } from 'vitest'
import { emptyFocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import { LaggingField } from './lagging-field.ts'

const snapshot = (text: string, more = {}) => ({
  ...emptyFocusSnapshot('', 0),
  isEditable: true,
  text,
  caretOffset: text.length,
  ...more,
})

test.each([
  ['I saw ', 'I saw teh ', 4, false],
  ['I saw ', 'I saw te', 4, true],
  ['', 'dl gh', 12, true],
  ['하', '한', 1, false],
  ['오늘 ', '오늘 회의', 5, false],
  ['오늘 ', '오늘 회', 5, true],
  ['I saw ', 'I s', 0, false],
])('%j, then %j after %i more keys: is behind: %s', (known, text, keys, isBehind) => {
  const field = new LaggingField()
  expect(field.isBehind(snapshot(text), keys)).toBe(false)
  field.note(snapshot(known))
  expect(field.isBehind(snapshot(text), keys)).toBe(isBehind)
  field.note(snapshot(known, { hasSelection: true }))
  expect(field.isBehind(snapshot(text), keys)).toBe(false)
})

test('an editor that is still writing a replacement is behind', () => {
  const field = new LaggingField()
  field.note(snapshot('회의는 dhsmf dlTdjdy '))
  field.replace('dhsmf dlTdjdy '.length, '오늘 있어요 ')
  const readings = [
    '회의는 dhsmf dlTdj',
    '회의는 dhs',
    '회의는 ',
    '회의는 오늘 있',
    '회의는 오늘 있어요 ',
    '회의는 오늘 있어요 rm',
  ]
  expect(readings.map((text) => field.isBehind(snapshot(text), 0))).toEqual([true, true, true, true, false, false])
  field.note(snapshot('회의는 오늘 있어요 '))
  expect(field.isBehind(snapshot('회의는 오늘'), 0)).toBe(false)
})
