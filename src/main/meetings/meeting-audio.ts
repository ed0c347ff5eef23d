import { existsSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { completeWav, partPathOf } from '../audio/disk-wav-audio-sink.ts'
import { BYTES_PER_MS, pcmToWav, WAV_HEADER_BYTES } from '../audio/wav.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('MeetingModeService')

/** A meeting's sound is found by its id alone, by whoever needs it. */
export function meetingAudioFilePathSync(meetingId: string): string {
  return join(app.getPath('userData'), 'meeting-audio', `${meetingId}.wav`)
}

/** Answers whether none of it is left. */
export function deleteMeetingAudio(meetingId: string): boolean {
  let isGone = true
  const path = meetingAudioFilePathSync(meetingId)
  for (const file of [path, partPathOf(path)]) {
    try {
      rmSync(file, { force: true })
    } catch (thrown) {
      isGone = false
      log.warn(`회의 오디오 삭제 실패: ${causeOf(thrown)}`)
    }
  }
  return isGone
}

/** The length of a recording's sound in milliseconds. What a killed program left becomes a complete file first. */
export function completeSound(meetingId: string): number {
  const path = meetingAudioFilePathSync(meetingId)
  if (!existsSync(path)) {
    const bytes = soundBytesOf(partPathOf(path))
    if (bytes > 0) completeWav(path, bytes)
    else rmSync(partPathOf(path), { force: true })
  }
  return soundBytesOf(path) / BYTES_PER_MS
}

export async function readSound(meetingId: string, fromMs: number, toMs: number): Promise<Buffer> {
  const file = await open(meetingAudioFilePathSync(meetingId))
  try {
    const start = byteAt(fromMs)
    const pcm = Buffer.alloc(byteAt(toMs) - start)
    const { bytesRead } = await file.read(pcm, 0, pcm.length, WAV_HEADER_BYTES + start)
    return pcm.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** For whoever wants to hear a few lines again; more than that would only fill the memory. */
const MOST_HEARD_MS = 120_000

/** A WAV file of its own; none where the sound isn't on this device or has ended before. */
export async function soundBetween(meetingId: string, fromMs: number, toMs: number): Promise<Uint8Array | undefined> {
  const from = Math.max(0, fromMs)
  const to = Math.min(toMs, from + MOST_HEARD_MS, soundBytesOf(meetingAudioFilePathSync(meetingId)) / BYTES_PER_MS)
  return to > from ? pcmToWav(await readSound(meetingId, from, to)) : undefined
}

function soundBytesOf(path: string): number {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  return Math.max(0, wholeSamples(size - WAV_HEADER_BYTES))
}

const byteAt = (milliseconds: number) => wholeSamples(milliseconds * BYTES_PER_MS)
const wholeSamples = (bytes: number) => 2 * Math.floor(bytes / 2)
