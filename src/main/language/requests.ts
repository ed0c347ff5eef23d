import { causeOf, ErrorCode, type IPCFailure, ipcError, reasonOf, VyraError } from '../../shared/errors.ts'
import type {
  LlmProcessRequest,
  LlmProcessResult,
  OnlineAuthReply,
  OnlineCredentials,
} from '../../shared/language/types.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { handle } from '../ipc/handle.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLlmGateway } from './llm-gateway.ts'
import { getLocalLLMService } from './local-llm-service.ts'
import { postToOnlineServer } from './online-server.ts'
import { getPremiumLLMService } from './premium-llm-service.ts'
import { buildInstructionInvocation, textTask } from './prompts.ts'

const SIGN_IN_TIMEOUT_MS = 30_000

export function registerLLMHandlers(): void {
  const local = getLocalLLMService()
  local.on('availability-changed', () => safeSendToRenderer('llm:statusChanged', { status: local.getStatus() }))
  local.on('pull-progress', (progress) => safeSendToRenderer('llm:pullProgress', progress))

  const unreachable = (message: string) => ({ code: ErrorCode.LLMServerUnreachable, message })
  handle('llm:getStatus', () => local.getCheckedStatus())
  handle('llm:getModels', () => local.getModels(), unreachable('Failed to get models'))
  handle('llm:getActiveModel', () => configGet('llmModelId'))
  handle('llm:setModel', ({ modelId }) => configSet('llmModelId', modelId))
  handle('llm:process', processText, { code: ErrorCode.LLMProcessingFailed, message: 'LLM processing failed' })
  handle('llm:cancelProcess', () => getLlmGateway().cancel())
  handle('llm:getServerUrl', () => configGet(serverUrlKey()))
  handle('llm:setServerUrl', ({ url }) => configSet(serverUrlKey(), url))
  handle('llm:pullModel', ({ modelId }) => local.pullModel(modelId), unreachable('Pull failed'))
  handle('llm:startServer', () => local.startServer(), unreachable('Start server failed'))
  handle('llm:checkConnection', () => local.checkConnection(), unreachable('Check connection failed'))
  handle('llm:premium:getStatus', () => ({
    isAvailable: getPremiumLLMService().isAvailable(),
    mode: configGet('appUsageMode') ?? 'online',
  }))

  handle('onlineAuth:register', (credentials) => signIn('/api/auth/register', credentials, '가입 실패'))
  handle('onlineAuth:login', (credentials) => signIn('/api/auth/login', credentials, '로그인 실패'))
  handle('onlineAuth:logout', () => {
    configSet('authToken', null)
    configSet('userEmail', null)
  })
  handle('onlineAuth:getUser', () => ({
    email: configGet('userEmail'),
    isAuthenticated: Boolean(configGet('authToken')),
    mode: configGet('appUsageMode'),
  }))
}

function serverUrlKey(): 'onlineApiUrl' | 'ollamaServerUrl' {
  return configGet('llmBackend') === 'online' ? 'onlineApiUrl' : 'ollamaServerUrl'
}

async function processText(request: LlmProcessRequest): Promise<LlmProcessResult> {
  const started = performance.now()
  const { text: originalText, action, targetLanguage, customPrompt } = request
  const { text, task } =
    action === 'custom' && customPrompt
      ? buildInstructionInvocation(customPrompt, originalText, targetLanguage)
      : { text: originalText, task: textTask(originalText, action, targetLanguage) }
  return {
    originalText,
    processedText: (await getLlmGateway().generate(text, task)).text,
    action,
    processingTimeMs: Math.round(performance.now() - started),
    tokenCount: 0,
  }
}

async function signIn(
  endpoint: string,
  credentials: OnlineCredentials,
  refusal: string,
): Promise<OnlineAuthReply | IPCFailure> {
  let response: Awaited<ReturnType<typeof postToOnlineServer>>
  let reply: (Partial<OnlineAuthReply> & { message?: unknown }) | null
  try {
    response = await postToOnlineServer(endpoint, credentials, { signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS) })
    reply = (await response.json()) as typeof reply
  } catch (thrown) {
    return ipcError(ErrorCode.LLMServerUnreachable, `서버 연결 실패: ${causeOf(thrown)}`, undefined, {
      key: (thrown instanceof VyraError && reasonOf(thrown)?.key) || 'onboarding.auth.unreachable',
    })
  }
  const { token, email = credentials.email } = reply ?? {}
  // Without a token the user is not signed in, whatever the status says.
  if (!response.ok || typeof token !== 'string' || !token.trim()) {
    const message = reply?.message
    const words = typeof message === 'string' && message ? message : refusal
    return ipcError(ErrorCode.LLMProcessingFailed, words, undefined, {
      key: reasonOfSignIn(endpoint, response.status),
    })
  }
  configSet('authToken', token)
  configSet('userEmail', email)
  configSet('appUsageMode', 'online')
  configSet('llmBackend', 'online')
  return { ...reply, token, email }
}

function reasonOfSignIn(endpoint: string, status: number): TextKey {
  if (status >= 500) return 'error.serverFailed'
  if (status === 409) return 'onboarding.auth.taken'
  return endpoint.endsWith('/register') ? 'onboarding.auth.refused' : 'onboarding.auth.failed'
}
