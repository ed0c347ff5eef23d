import { expect, test } from 'vitest'
import { VoiceDetector } from './voice-detector.ts'
import { BYTES_PER_MS } from './wav.ts'

const CHUNK_MS = 100

/** Five seconds in which somebody speaks during the fourth; amplitudes of 16-bit samples. */
function room(noise: number, voice: number): Uint8Array[] {
  return Array.from({ length: 50 }, (_, chunk) => {
    const loudness = Math.floor(chunk / 10) === 3 ? voice : noise
    const samples = Int16Array.from({ length: (CHUNK_MS * BYTES_PER_MS) / 2 }, (_, index) =>
      Math.round(loudness * Math.sin(index * index)),
    )
    return new Uint8Array(samples.buffer)
  })
}

test.each([
  ['far from the microphone', 3, 25],
  ['in an ordinary room', 150, 800],
])('hears a voice and its pauses %s', (_, noise, voice) => {
  const detector = new VoiceDetector()
  const heard = room(noise, voice).map((chunk) => detector.hears(chunk))
  const expected = heard.map((_, chunk) => Math.floor(chunk / 10) === 3)
  expect(heard.slice(30)).toEqual(expected.slice(30))
})
