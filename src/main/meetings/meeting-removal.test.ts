import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getDatabase, getUserDbPath, LOCAL_USER_ID, openForUser, openLocal } from '../data/database.ts'
import { importLocalModeData } from '../data/local-mode-import.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { deleteSession, finishMeetingRemovals } from './meeting-removal.ts'

dataFolderPerTest()

test('nothing of a deleted meeting stays, not even sound that could not be removed at first', () => {
  const words = 'the merger with Northwind'
  getDatabase()
    .insert(meetingSessions)
    .values({ id: 'meeting', status: 'completed', rawTranscript: words, startedAt: 1, createdAt: 1, updatedAt: 1 })
    .run()
  const announced = vi.spyOn(syncQueue, 'pushDelete').mockImplementation(() => {
    expect(getDatabase().$client.inTransaction).toBe(true)
  })
  const sound = meetingAudioFilePathSync('meeting')
  // Can't be removed as a file, like one that another program holds.
  mkdirSync(sound, { recursive: true })
  deleteSession('meeting')
  expect(announced).toHaveBeenCalledWith('meetings', 'meeting')
  const folder = dirname(getUserDbPath(LOCAL_USER_ID))
  for (const name of readdirSync(folder))
    expect(readFileSync(join(folder, name)).includes('Northwind'), name).toBe(false)

  rmdirSync(sound)
  writeFileSync(sound, 'sound')
  finishMeetingRemovals()
  expect(existsSync(sound)).toBe(false)
  writeFileSync(sound, 'of a meeting that came back')
  finishMeetingRemovals()
  expect(existsSync(sound)).toBe(true)
})

test('the sound of a meeting from before the sign-in stays until the account deletes it', async () => {
  const sound = meetingAudioFilePathSync('meeting')
  mkdirSync(dirname(sound), { recursive: true })
  writeFileSync(sound, 'sound')
  getDatabase().insert(meetingSessions).values({ id: 'meeting', startedAt: 1, createdAt: 1, updatedAt: 1 }).run()
  openForUser('ann')
  await importLocalModeData()
  openLocal()
  deleteSession('meeting')
  expect(existsSync(sound)).toBe(true)
  openForUser('ann')
  deleteSession('meeting')
  expect(existsSync(sound)).toBe(false)
})
