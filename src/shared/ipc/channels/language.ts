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
import { bridged, request, toMainWindow } from '../channel.ts'

export const languageChannels = {
  LLM: {
    'llm:getStatus': request<void, LlmServerStatus>(),
    'llm:getModels': request<void, LlmModelInfo[]>(),
    'llm:getActiveModel': request<void, string>(),
    'llm:setModel': request<{ modelId: string }, void>(),
    'llm:process': request<LlmProcessRequest, LlmProcessResult>(),
    'llm:cancelProcess': request<void, void>(),
    'llm:getServerUrl': request<void, string>(),
    'llm:setServerUrl': request<{ url: string }, void>(),
    'llm:pullModel': request<{ modelId: string }, void>(),
    'llm:startServer': request<void, LlmServerStartResult>(),
    'llm:checkConnection': request<void, LlmConnectionCheck>(),
    'llm:premium:getStatus': bridged({ as: 'llm.premium.getStatus' }, request<void, PremiumLlmStatus>()),
    'llm:premium:fallback': bridged({ as: 'llm.premium.onFallback' }, toMainWindow<{ reason: string }>()),
    'llm:statusChanged': toMainWindow<{ status: LlmServerStatus }>(),
    'llm:pullProgress': toMainWindow<ModelPullProgress>(),
  },
  ONLINE_AUTH: {
    'onlineAuth:register': request<OnlineCredentials, OnlineAuthReply>(),
    'onlineAuth:login': request<OnlineCredentials, OnlineAuthReply>(),
    'onlineAuth:logout': request<void, void>(),
    'onlineAuth:getUser': request<void, OnlineUser>(),
  },
} as const
