import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import { getSyncState } from '../data/sync-state.ts'

export function meetingAudioFilePathSync(meetingId: string): string {
  return join(app.getPath('userData'), 'meeting-audio', `${meetingId}.wav`)
}

export async function deleteMeetingAudio(meetingId: string): Promise<void> {
  await rm(meetingAudioFilePathSync(meetingId), { force: true })
}

export const syncStateRecordingLedger = {
  isLocal: (meetingId: string): boolean => getSyncState(`meeting:local-recording:${meetingId}`) === '1',
}
