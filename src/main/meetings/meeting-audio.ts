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
