import { expect, test } from 'vitest'
import { isSpoken } from './whisper-model.ts'

test('notes about sounds and endless repetitions are no words', () => {
  const heard = [
    ' [BLANK_AUDIO]',
    ' (웃음)',
    ' [돌린다시] [돌린다시] [돌린다시]',
    ` ${'아'.repeat(40)}`,
    ' Thank you.'.repeat(12),
    ' ♪ ♪',
    ' ',
    ' (I think) so (too)',
    ' 배열 [0]을 봐 주세요.',
    ' ♪ Let it be ♪',
    ' 하하하하하, 네 네 네',
  ]
  expect(heard.filter((text) => isSpoken({ text }))).toEqual(heard.slice(7))
})
