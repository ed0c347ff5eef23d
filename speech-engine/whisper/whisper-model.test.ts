import { expect, test } from 'vitest'
import { isSpoken } from './whisper-model.ts'

test('notes about sounds are no words', () => {
  const heard = [
    ' [BLANK_AUDIO]',
    ' (웃음)',
    ' ♪ ♪',
    ' ',
    ' (I think) so (too)',
    ' 배열 [0]을 봐 주세요.',
    ' ♪ Let it be ♪',
  ]
  expect(heard.filter((text) => isSpoken({ text }))).toEqual(heard.slice(4))
})
