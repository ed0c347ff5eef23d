import { broadcast, request } from '../channel.ts'

export const languageChannels = {
  LLM: {
    'llm:getStatus': request<unknown, unknown>(),
    'llm:getModels': request<unknown, unknown>(),
    'llm:getActiveModel': request<unknown, unknown>(),
    'llm:setModel': request<unknown, unknown>(),
    'llm:process': request<unknown, unknown>(),
    'llm:cancelProcess': request<unknown, unknown>(),
    'llm:getServerUrl': request<unknown, unknown>(),
    'llm:setServerUrl': request<unknown, unknown>(),
    'llm:pullModel': request<unknown, unknown>(),
    'llm:startServer': request<unknown, unknown>(),
    'llm:checkConnection': request<unknown, unknown>(),
    'llm:premium:getStatus': request<unknown, unknown>(),
    'llm:statusChanged': broadcast<unknown>('main'),
    'llm:pullProgress': broadcast<unknown>('main'),
  },
  ONLINE_AUTH: {
    'onlineAuth:register': request<unknown, unknown>(),
    'onlineAuth:login': request<unknown, unknown>(),
    'onlineAuth:logout': request<unknown, unknown>(),
    'onlineAuth:getUser': request<unknown, unknown>(),
  },
} as const
