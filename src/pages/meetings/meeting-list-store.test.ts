import { expect, test, vi } from 'vitest'

test('what another device changes leaves older meetings in the list that were loaded', async () => {
  const meetings = Array.from({ length: 50 }, (_, index) => ({ id: `${index}` }))
  const getSessions = async ({ page, pageSize }: { page: number; pageSize: number }) => ({
    success: true,
    data: {
      sessions: meetings.slice((page - 1) * pageSize, page * pageSize),
      total: meetings.length,
      totalPages: Math.ceil(meetings.length / pageSize),
    },
  })
  vi.stubGlobal('window', { desktopApi: { meetingMode: { getSessions } } })
  const { MeetingListStore } = await import('./meeting-list-store.ts')
  const list = new MeetingListStore()
  await list.loadFirst()
  await list.loadMore()
  meetings.unshift({ id: 'new' })
  await list.loadFirst()
  expect(list.getState().sessions).toEqual(meetings.slice(0, 40))
  await list.loadMore()
  await list.loadMore()
  expect(list.getState().sessions).toEqual(meetings)
})
