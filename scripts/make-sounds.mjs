// Writes the three cue sounds into resources/sounds. Run it after changing how they sound.
import { mkdirSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const RATE = 44_100
const folder = fileURLToPath(new URL('../resources/sounds/', import.meta.url))

/** Soft mallet tones: a sine with a little of its octave and twelfth, quick in, long out. */
const CUES = {
  // A rising fourth: "go on".
  'recording-start.wav': {
    length: 0.26,
    gain: 0.2,
    notes: [
      [587.33, 0, 0.09],
      [783.99, 0.07, 0.13],
    ],
  },
  // The same step falling: "done".
  'recording-stop.wav': {
    length: 0.28,
    gain: 0.18,
    notes: [
      [783.99, 0, 0.09],
      [587.33, 0.08, 0.15],
    ],
  },
  // Twice the same low tone: nothing shrill, yet not to be mistaken for the others.
  'error.wav': {
    length: 0.34,
    gain: 0.22,
    notes: [
      [293.66, 0, 0.07],
      [277.18, 0.13, 0.14],
    ],
  },
}
const PARTIALS = [
  [1, 1],
  [2, 0.18],
  [3, 0.05],
]
const ATTACK = 0.006
const FADE = 0.03

for (const [name, cue] of Object.entries(CUES)) {
  const count = Math.round(cue.length * RATE)
  const wav = Buffer.alloc(44 + count * 2)
  wav.write('RIFF', 0)
  wav.writeUInt32LE(36 + count * 2, 4)
  wav.write('WAVEfmt ', 8)
  wav.writeUInt32LE(16, 16)
  wav.writeUInt16LE(1, 20)
  wav.writeUInt16LE(1, 22)
  wav.writeUInt32LE(RATE, 24)
  wav.writeUInt32LE(RATE * 2, 28)
  wav.writeUInt16LE(2, 32)
  wav.writeUInt16LE(16, 34)
  wav.write('data', 36)
  wav.writeUInt32LE(count * 2, 40)
  for (let index = 0; index < count; index += 1) {
    const time = index / RATE
    const fadeOut = Math.min(1, (cue.length - time) / FADE)
    const sample = cue.notes.reduce((sum, note) => sum + toneAt(time, note), 0) * cue.gain * fadeOut
    wav.writeInt16LE(Math.round(Math.max(-1, Math.min(1, sample)) * 32_767), 44 + index * 2)
  }
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${folder}${name}`, wav)
}

function toneAt(time, [frequency, start, decay]) {
  const age = time - start
  if (age < 0) return 0
  const envelope = Math.min(1, age / ATTACK) * Math.exp(-age / decay)
  return (
    envelope *
    PARTIALS.reduce((sum, [multiple, level]) => sum + level * Math.sin(2 * Math.PI * frequency * multiple * age), 0)
  )
}
