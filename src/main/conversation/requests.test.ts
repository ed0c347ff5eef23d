import { expect, test, vi } from 'vitest'
import { request, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { CloudSyncCredentials } from '../data/cloud-access.ts'
import { registerZaredConversationHandlers } from './requests.ts'

const invoke = vi.fn<CloudSyncCredentials['invoke']>()
resetDesktop()
registerZaredConversationHandlers({ invoke })

const refused = (message: string) => ({
  success: false,
  error: expect.objectContaining({ code: ErrorCode.ConversationRealtimeTokenFailed, message }),
})

test.each([
  [{ value: 'key' }, { success: true, data: { value: 'key', expiresAt: 0, model: 'unknown' } }],
  [
    { value: 'key', expires_at: 5, model: 'm' },
    { success: true, data: { value: 'key', expiresAt: 5, model: 'm' } },
  ],
  [{ error: 'Quota' }, refused('Quota')],
  [{ value: '', message: 'Later' }, refused('Later')],
  [null, refused('No token in response')],
])('the answer %j of the backend', async (data, answer) => {
  invoke.mockResolvedValueOnce({ data, error: null })
  expect(await request('zaredConversation:getRealtimeToken', { voice: 'a' })).toEqual(answer)
  expect(invoke).toHaveBeenLastCalledWith('realtime-token', { voice: 'a' }, { timeoutMs: expect.any(Number) })
})

test('a signed-out account gets no key', async () => {
  invoke.mockResolvedValueOnce({ data: null, error: { message: 'Not signed in' } })
  expect(await request('zaredConversation:getRealtimeToken', undefined)).toEqual(refused('Not signed in'))
})
