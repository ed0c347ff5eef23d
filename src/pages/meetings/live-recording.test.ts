import { expect, test, vi } from 'vitest'
import type { CaptionSegment, CaptionSegmentUpdate } from '../../shared/captions/captions.ts'

test('a line that the user corrected is not rewritten by what a language model makes of it', async () => {
  let hear = (_: CaptionSegment) => {}
  let refine = (_: CaptionSegmentUpdate) => {}
  const editSegment = vi.fn(async () => ({ success: true }))
  const meetingMode = {
    onSegment: (listener: typeof hear) => (hear = listener),
    onSegmentUpdated: (listener: typeof refine) => (refine = listener),
    onProcessingProgress: () => {},
    onAudioLevel: () => {},
    editSegment,
  }
  vi.stubGlobal('window', { desktopApi: { meetingMode } })
  const { LiveRecording } = await import('./live-recording.ts')
  const live = new LiveRecording(() => {})
  live.connect()
  live.begin('meeting', 0)
  for (const id of ['a', 'b']) hear({ id, text: 'heard', timestamp: 0, isFinal: true })
  await live.handleLiveEditSegment('a', 'corrected')
  for (const id of ['a', 'b']) refine({ id, text: 'refined' })
  expect(live.getState().segments.map(({ text }) => text)).toEqual(['corrected', 'refined'])

  editSegment.mockResolvedValueOnce({ success: false, error: { message: 'no' } } as never)
  await live.handleLiveEditSegment('b', 'refused')
  refine({ id: 'b', text: 'refined again' })
  expect(live.getState().segments[1]?.text).toBe('refined again')
})
