import { createReadStream, createWriteStream } from 'node:fs'
import { open, rename, stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { AUDIO_FORMAT } from '../../shared/constants.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND, WAV_HEADER_BYTES, writeWavHeader16kMonoPcm16 } from '../audio/wav.ts'
import { CHUNK_DURATION_SEC } from './ffmpeg-media.ts'

/** A Mac's own converter, for the usual sound files. There is no ffmpeg for Apple's processors that may be passed on. */
export const AFCONVERT = '/usr/bin/afconvert'

/** What it writes before the sound fills a page of 4096 bytes. */
const LONGEST_HEADER_BYTES = 65_536

export function buildMacConversion(source: string, wav: string): string[] {
  const speech = ['-f', 'WAVE', '-d', `LEI16@${AUDIO_FORMAT.SAMPLE_RATE}`, '-c', String(AUDIO_FORMAT.CHANNELS)]
  return [...speech, source, wav]
}

/** Leaves nothing but the sound behind a header of the usual length, so that the file's size tells its duration. */
export async function straightenWav(wav: string): Promise<void> {
  const start = await findSound(wav)
  const fresh = `${wav}.part`
  const header = writeWavHeader16kMonoPcm16(Buffer.alloc(WAV_HEADER_BYTES), (await stat(wav)).size - start)
  const output = createWriteStream(fresh, { mode: 0o600 })
  output.write(header)
  await pipeline(createReadStream(wav, { start }), output)
  await rename(fresh, wav)
}

async function findSound(wav: string): Promise<number> {
  const file = await open(wav)
  try {
    const head = Buffer.alloc(LONGEST_HEADER_BYTES)
    const { bytesRead } = await file.read(head, 0, head.length, 0)
    for (let place = 12; place + 8 <= bytesRead; place += 8 + head.readUInt32LE(place + 4)) {
      if (head.toString('latin1', place, place + 4) === 'data') return place + 8
    }
  } finally {
    await file.close()
  }
  throw new Error('The converted file holds no sound')
}

/** As much as is recognised at once. */
export async function readSound(wav: string, startSec: number): Promise<Uint8Array> {
  const file = await open(wav)
  try {
    const sound = Buffer.alloc(CHUNK_DURATION_SEC * PCM16_MONO_16K_BYTES_PER_SECOND)
    // Whole samples.
    const start = 2 * Math.round((startSec * PCM16_MONO_16K_BYTES_PER_SECOND) / 2)
    const { bytesRead } = await file.read(sound, 0, sound.length, WAV_HEADER_BYTES + start)
    return sound.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}
