import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createFsRecordingStore } from './recording-store.ts'
import { createProbeWav, transcriptionTimeoutMs } from './wav.ts'

test('a recording is saved as a file that other programs play, and a failed one costs nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'recordings-'))
  const store = createFsRecordingStore({ resolveDir: async () => join(folder, 'new') })
  expect(await store.save('empty', Buffer.alloc(0))).toBeNull()
  expect(existsSync(join(folder, 'new'))).toBe(false)
  const tone = createProbeWav(250).subarray(44)
  const path = (await store.save('tone', tone)) ?? ''
  const raw = execFileSync('sox', [path, '-t', 'raw', '-'])
  expect(raw.equals(tone)).toBe(true)
  expect(await createFsRecordingStore({ resolveDir: async () => path }).save('x', tone)).toBeNull()
  rmSync(folder, { recursive: true })
})

test('nothing stays of a recording that the disk has no room for', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'recordings-'))
  const writeFile = async (path: string, bytes: Uint8Array) => {
    writeFileSync(path, bytes.subarray(0, 50))
    throw new Error('no space left on device')
  }
  expect(
    await createFsRecordingStore({ resolveDir: async () => folder, writeFile }).save('x', new Uint8Array(99)),
  ).toBeNull()
  expect(readdirSync(folder)).toEqual([])
  rmSync(folder, { recursive: true })
})

test('the time for a transcription grows with the audio', () => {
  const limit = { floorMs: 120_000, perAudioSecondMs: 3_000 }
  expect([-1, 40, 60, 600].map((seconds) => transcriptionTimeoutMs(seconds * 32_000, limit))).toEqual([
    120_000, 120_000, 180_000, 1_800_000,
  ])
})
