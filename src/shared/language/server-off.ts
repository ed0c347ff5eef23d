import type { Translate } from '../texts/text-key.ts'
/** How failures say, inside whatever wraps them, that the local model server doesn't answer. */
export const SERVER_OFF = {
  client: 'Ollama 서버에 연결할 수 없습니다',
  gateway: 'Local LLM (Ollama) is not available',
} as const

/** Why a model gave no answer, as the user reads it. */
export function modelFailureReason(message: string, t: Translate): string {
  const isServerOff = Object.values(SERVER_OFF).some((text) => message.includes(text))
  return isServerOff ? t('ollamaGuide.status.disconnected') : message
}
