import { once } from 'node:events'
import { causeOf } from '../../shared/errors.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('CloudSyncService')

/** For a session that is over anyway: leaving its account would cut off what is being said in the meeting. */
export async function untilMeetingIsSaved(): Promise<void> {
  const meetings = getMeetingModeService()
  while (meetings.isMeetingModeActive()) await once(meetings, 'state-changed')
}

/** What is being recorded ends in the database in which it began. */
export async function stopActiveCapture(tag: string): Promise<void> {
  const attempt = async (name: string, stop: () => unknown) => {
    try {
      await stop()
    } catch (thrown) {
      log.warn(`[${tag}] ${name} failed: ${causeOf(thrown)}`)
    }
  }
  await attempt('ZaredMode cancel', async () => {
    const dictation = getZaredModeService()
    if (!dictation.isActive) return
    await dictation.interruptSession()
    log.info(`[${tag}] ZaredMode active session cancelled`)
  })
  await attempt('MeetingMode stop', async () => {
    const meetings = getMeetingModeService()
    if (!meetings.isMeetingModeActive()) return
    await meetings.stopRecording()
    log.info(`[${tag}] MeetingMode recording stopped`)
  })
  await attempt('Caption stop', () => getCaptionService().stop())
}
