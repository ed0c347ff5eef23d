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

  await finish(model.handleImportRecording())
  expect(model.getState()).toMatchObject({ view: 'detail', detail: { id: 'imported' }, isImporting: false })

  model.leaveDetail()
  imported = Promise.withResolvers()
  const importing = model.handleImportRecording()
  await model.handleViewDetail('read')
  await finish(importing)
  expect(model.getState()).toMatchObject({ view: 'detail', detail: { id: 'read' }, isImporting: false })
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ meetingId: 'imported' }))
})

test('a meeting that another device deleted gives way to the list, unless it holds unsaved text', async () => {
  const localStorage: Record<string, unknown> = { getItem: (key: string) => localStorage[key] ?? null }
  const getSession = vi.fn(async (): Promise<object> => ({ success: true, data: { id: 'm' } }))
  const own = { getSession, getState: async () => ({ success: false }) }
  const silent = new Proxy(own, { get: (_, name) => Reflect.get(own, name) ?? (() => () => undefined) })
  let tell = (_: object) => {}
  const app = { onDataChanged: (listener: typeof tell) => (tell = listener) }
  vi.stubGlobal('window', { desktopApi: { meetingMode: silent, fileTranscription: silent, app }, localStorage })
  vi.resetModules()
  const { MeetingsModel } = await import('./meetings-model.ts')
  const model = new MeetingsModel(vi.fn())
  model.connect()
  await model.handleViewDetail('m')
  getSession.mockResolvedValue({ success: false })
  const viewAfterDeletion = async () => {
    tell({ type: 'cloud-sync', entities: ['meetings'] })
    await new Promise(setImmediate)
    return model.getState().view
  }
  localStorage['vyra.meeting.document.m.d'] = 'typed'
  expect(await viewAfterDeletion()).toBe('detail')
  delete localStorage['vyra.meeting.document.m.d']
  expect(await viewAfterDeletion()).toBe('list')
})
