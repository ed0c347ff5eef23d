import type { Reason } from '../../errors.ts'
import type {
  LlmConnectionCheck,
  LlmModelInfo,
  LlmProcessRequest,
  LlmProcessResult,
  LlmServerStartResult,
  LlmServerStatus,
  ModelPullProgress,
  OnlineAuthReply,
  OnlineCredentials,
  OnlineUser,
  PremiumLlmStatus,
} from '../../language/types.ts'
import { bridged, request, toMainWindow, withoutPage } from '../channel.ts'

export const languageChannels = {
  LLM: {
    'llm:getStatus': request<void, LlmServerStatus>(),
    'llm:getModels': request<void, LlmModelInfo[]>(),
    'llm:getActiveModel': request<void, string>(),
    'llm:setModel': request<{ modelId: string }, void>(),
    'llm:process': request<LlmProcessRequest, LlmProcessResult>(),
    'llm:cancelProcess': withoutPage(request<void, void>()),
    'llm:getServerUrl': withoutPage(request<void, string>()),
    'llm:setServerUrl': withoutPage(request<{ url: string }, void>()),
    'llm:pullModel': request<{ modelId: string }, void>(),
    'llm:startServer': request<void, LlmServerStartResult>(),
    'llm:checkConnection': request<void, LlmConnectionCheck>(),
    'llm:premium:getStatus': withoutPage(bridged({ as: 'llm.premium.getStatus' }, request<void, PremiumLlmStatus>())),
    'llm:premium:fallback': bridged(
      { as: 'llm.premium.onFallback' },
      toMainWindow<{ message: string; reason?: Reason }>(),
    ),
    'llm:statusChanged': toMainWindow<{ status: LlmServerStatus }>(),
    'llm:pullProgress': toMainWindow<ModelPullProgress>(),
  },
  ONLINE_AUTH: {
    'onlineAuth:register': request<OnlineCredentials, OnlineAuthReply>(),
    'onlineAuth:login': request<OnlineCredentials, OnlineAuthReply>(),
    'onlineAuth:logout': withoutPage(request<void, void>()),
    'onlineAuth:getUser': withoutPage(request<void, OnlineUser>()),
  },
} as const
