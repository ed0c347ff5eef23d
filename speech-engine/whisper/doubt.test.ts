import { expect, test } from 'vitest'
import { isMadeUp, isMurmur } from './doubt.ts'
import type { Heard } from './whisper-process.ts'

const heard = (noSpeech: number, text: string): Heard => ({ noSpeech, segments: [{ text, t0: 0, t1: 10_000 }] })

test.each([
  [0.73, '(keyboard clicking)', true],
  [0.76, ' Thanks for watching!'.repeat(20), true],
  [0.02, ' Yes.', false],
  // Whisper is that unsure when several people take turns.
  [
    0.65,
    ' No, not from me. No, I’m happy. Wonderful, thank you both, that was quick. Next meeting is on Monday at nine.',
    false,
  ],
])('with %d for no speech, "%s" is made up: %s', (noSpeech, text, isNoise) => {
  expect(isMadeUp(heard(noSpeech, text))).toBe(isNoise)
})

test('who speaks near the microphone is no murmur in the background', () => {
  const speech = heard(0.3, ' Thank you. I got the pictures from last night.')
  const sound = (quietest: number) =>
    Buffer.from(
      Int16Array.from({ length: 80_000 }, (_, index) => (index % 8000 < 4000 ? 8000 : quietest) * Math.sin(index))
        .buffer,
    )
  expect(isMurmur(speech, sound(2000))).toBe(true)
  expect(isMurmur(speech, sound(50))).toBe(false)
})
