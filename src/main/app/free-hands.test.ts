import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { watchHands } from './free-hands.ts'

test('no question comes into a meeting', async () => {
  const isInMeeting = vi.spyOn(getMeetingModeService(), 'isMeetingModeActive').mockReturnValue(true)
  const asked = vi.fn()
  void watchHands()().then(asked)
  await pause(600)
  expect(asked).not.toHaveBeenCalled()
  isInMeeting.mockReturnValue(false)
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
})
