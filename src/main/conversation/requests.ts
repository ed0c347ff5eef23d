import { ErrorCode, ipcError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { type CloudSyncCredentials, cloudSyncCredentials, reasonOfCloudFailure } from '../data/cloud-access.ts'
import { handle } from '../ipc/handle.ts'
import { getTTSPlaybackService } from '../speech-output/tts-playback-service.ts'
import { loggedBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'
import { getZaredConversationService } from './zared-conversation-service.ts'

/** Whoever wants to talk waits for it. */
const TOKEN_TIMEOUT_MS = 15_000

const logged = loggedBy(getLogger('zared-conversation-handlers'))

type Cloud = Pick<CloudSyncCredentials, 'invoke'>

export function registerZaredConversationHandlers(cloud: Cloud = cloudSyncCredentials): void {
  const service = getZaredConversationService
  handle('zaredConversation:startSession', () => logged('Conversation start failed:', () => service().startSession()), {
    code: ErrorCode.ConversationSessionAlreadyActive,
  })
  handle('zaredConversation:stopSession', () => service().stopSession(), {
    code: ErrorCode.ConversationNoActiveSession,
  })
  handle(
    'zaredConversation:sendMessage',
    (message) => logged('Conversation send failed:', () => service().sendTextMessage(message.text)),
    { code: ErrorCode.ConversationLLMFailed },
  )
  handle('zaredConversation:finishListening', () => service().finishListening(), {
    code: ErrorCode.ConversationLLMFailed,
  })
  handle('zaredConversation:replayMessage', (target) => service().replayMessage(target), {
    code: ErrorCode.ConversationLLMFailed,
  })
  handle('zaredConversation:getState', () => service().getSessionInfo())
  handle('zaredConversation:getHistory', () => service().getHistory())
  handle('zaredConversation:clearHistory', () => service().clearHistory())
  handle('zaredConversation:cancelResponse', () => service().cancelResponse())
  handle('zaredConversation:hasVoice', () => getTTSPlaybackService().isAvailable)
  handle(
    'zaredConversation:getRealtimeToken',
    (wishes) => logged('Realtime token request failed:', () => askForToken(cloud, { ...wishes })),
    { code: ErrorCode.ConversationRealtimeTokenFailed },
  )
}

async function askForToken(cloud: Cloud, wishes: object) {
  const refused = (message: string, key: TextKey = 'error.serverFailed') =>
    ipcError(ErrorCode.ConversationRealtimeTokenFailed, message, undefined, { key })
  const { data, error } = await cloud.invoke('realtime-token', wishes, { timeoutMs: TOKEN_TIMEOUT_MS })
  if (error) return refused(error.message, reasonOfCloudFailure(error.message))
  const reply = isRecord(data) ? data : {}
  if (typeof reply.value !== 'string' || !reply.value) {
    return refused(String(reply.error ?? reply.message ?? 'No token in response'))
  }
  return {
    value: reply.value,
    expiresAt: typeof reply.expires_at === 'number' ? reply.expires_at : 0,
    model: typeof reply.model === 'string' && reply.model ? reply.model : 'unknown',
  }
}
