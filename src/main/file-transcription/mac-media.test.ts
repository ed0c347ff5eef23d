import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { pcmToWav } from '../audio/wav.ts'
import { readSound, straightenWav } from './mac-media.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-mac-'))
afterAll(() => rmSync(folder, { recursive: true }))

test("what a Mac's converter writes is read as the sound that it is", async () => {
  const sound = Buffer.from(Array.from({ length: 96_000 }, (_, index) => index % 251))
  const plain = pcmToWav(sound)
  const filler = Buffer.alloc(4052 - 36 + 8)
  filler.write('FLLR')
  filler.writeUInt32LE(filler.length - 8, 4)
  const wav = join(folder, 'a.wav')
  writeFileSync(wav, Buffer.concat([plain.subarray(0, 36), filler, plain.subarray(36)]))
  await straightenWav(wav)
  expect(readFileSync(wav).equals(plain)).toBe(true)
  expect(Buffer.from(await readSound(wav, 1.5)).equals(sound.subarray(48_000))).toBe(true)
})
