import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('MeetingModeService')

/** A meeting's sound is found by its id alone, by whoever needs it. */
export function meetingAudioFilePathSync(meetingId: string): string {
  return join(app.getPath('userData'), 'meeting-audio', `${meetingId}.wav`)
}

/** Held while a recording runs. */
export function reservedRoomPath(): string {
  return join(app.getPath('userData'), 'meeting-audio', 'reserved')
}

/** While a recording runs, and for good when it was cut off. */
export function partPathOf(wavPath: string): string {
  return `${wavPath}.part`
}

/** At once: a program that ends right after a meeting was deleted must not leave its sound behind. */
export function deleteMeetingAudio(meetingId: string): void {
  const path = meetingAudioFilePathSync(meetingId)
  for (const file of [path, partPathOf(path)]) {
    try {
      rmSync(file, { force: true })
    } catch (thrown) {
      log.warn(`회의 오디오 삭제 실패: ${causeOf(thrown)}`)
    }
  }
}
