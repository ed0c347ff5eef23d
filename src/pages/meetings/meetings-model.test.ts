import { expect, test, vi } from 'vitest'
import type { MeetingSessionDetail } from '../../shared/meetings/meetings.ts'

test('an import that ends shows its meeting only to who still waits for it', async () => {
  const meeting = (id: string) => ({ id, title: id }) as MeetingSessionDetail
  let imported = Promise.withResolvers<object>()
  const meetingMode = {
    importRecording: () => imported.promise,
    getSession: async ({ sessionId }: { sessionId: string }) => ({ success: true, data: meeting(sessionId) }),
  }
  vi.stubGlobal('window', { desktopApi: { meetingMode } })
  const { MeetingsModel } = await import('./meetings-model.ts')
  const report = vi.fn()
  const model = new MeetingsModel(report)
  const finish = async (importing: Promise<void>) => {
    imported.resolve({ success: true, data: meeting('imported') })
    await importing
  }

  await finish(model.importRecording())
  expect(model.getState()).toMatchObject({ view: 'detail', detail: { id: 'imported' }, isImporting: false })

  model.leaveDetail()
  imported = Promise.withResolvers()
  const importing = model.importRecording()
  await model.open('read')
  await finish(importing)
  expect(model.getState()).toMatchObject({ view: 'detail', detail: { id: 'read' }, isImporting: false })
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ meetingId: 'imported' }))
})
