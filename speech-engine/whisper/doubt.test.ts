import { expect, test } from 'vitest'
import { isMadeUp, isMurmur, isSpoken } from './doubt.ts'
import type { Heard } from './whisper-process.ts'

const heard = (noSpeech: number, text: string): Heard => ({ noSpeech, segments: [{ text, t0: 0, t1: 10_000 }] })

/** Words with breaks between them, in which it is as loud as that. */
const sound = (quietest: number, seconds = 5) =>
  Buffer.from(
    Int16Array.from(
      { length: seconds * 16_000 },
      (_, index) => (index % 8000 < 4000 ? 8000 : quietest) * Math.sin(index),
    ).buffer,
  )

test.each([
  [0.73, 5, '(keyboard clicking)', true],
  [0.56, 1, ' Bap-bap, bap-bap!', true],
  [0.76, 30, ' Thanks for watching!'.repeat(20), true],
  [0.02, 1, ' Yes.', false],
  // Nobody says as much in that time.
  [0.1, 1, ' If you like this video, please subscribe to my channel.', true],
  [0.1, 0.6, ' 시청해 주셔서 감사합니다.', true],
  [0.1, 1.4, ' 시청해 주셔서 감사합니다.', false],
  // Whisper is that unsure when several people take turns.
  [
    0.65,
    10,
    ' No, not from me. No, I’m happy. Wonderful, thank you both, that was quick. Next meeting is on Monday at nine.',
    false,
  ],
  // And where a recording begins within a word.
  [0.8, 3, ' 세 건은 해결했습니다. 남은 세 건은 무엇', false],
])('with %d for no speech in %d s, "%s" is made up: %s', (noSpeech, seconds, text, isNoise) => {
  expect(isMadeUp(heard(noSpeech, text), sound(50, seconds))).toBe(isNoise)
})

test('one unclear word takes no sentence along', () => {
  const segments = [
    { text: ' 곧찌참 니가.', t0: 0, t1: 1500, logprob: -1.4, words: 8 },
    { text: ' 어제 오후에 고쳤습니다. 이번 달에는 줄어들 겁니다.', t0: 1500, t1: 6600, logprob: -0.4, words: 20 },
  ]
  expect(isMadeUp({ noSpeech: 0.56, segments }, sound(50, 6.6))).toBe(false)
})

test('who speaks near the microphone is no murmur in the background', () => {
  const speech = heard(0.3, ' Thank you. I got the pictures from last night.')
  expect(isMurmur(speech, sound(2000))).toBe(true)
  expect(isMurmur(speech, sound(50))).toBe(false)
  // Of half a minute, Whisper doesn't tell whether somebody spoke.
  const notes = Array(14).fill({ text: ' [음악]', t0: 0, t1: 2000 })
  const madeUp = { segments: [...notes, { text: ' 너는 왜 그래?', t0: 28_000, t1: 30_000 }] }
  expect(isMurmur(madeUp, sound(2000, 30))).toBe(true)
  expect(isMurmur({ segments: madeUp.segments.slice(-1) }, sound(2000, 30))).toBe(false)
})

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
