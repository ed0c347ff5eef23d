import { expect, test } from 'vitest'
import { request } from '../../../desktop-stand-in/steering.ts'
import { CHANNELS } from '../../shared/ipc/contract.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { answerWithSettings } from '../settings/requests.ts'
import { registerAllIpcHandlers } from './register-all.ts'

const requests = Object.entries(CHANNELS)
  .filter(([, { kind }]) => kind === 'request')
  .map(([channel]) => channel)

test('every request of the contract is answered, and by nobody for a foreign page', async () => {
  initInMemoryConfig()
  answerWithSettings()
  registerAllIpcHandlers()
  const answers = await Promise.all(
    requests.map((channel) => request(channel, undefined, { url: 'https://evil.example/' })),
  )
  expect(answers).toEqual(
    requests.map((channel) => ({
      success: false,
      error: { code: 802, message: `${channel.slice(channel.lastIndexOf(':') + 1)}: untrusted sender` },
    })),
  )
})
