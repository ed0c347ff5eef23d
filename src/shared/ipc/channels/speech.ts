import { broadcast, request } from '../channel.ts'

export const speechChannels = {
  AUDIO: {
    'audio:getDevices': request<unknown, unknown>(),
    'audio:getSelectedDevice': request<unknown, unknown>(),
    'audio:setSelectedDevice': request<unknown, unknown>(),
    'audio:testDevice': request<unknown, unknown>(),
    'audio:stopTest': request<unknown, unknown>(),
    'audio:testLevel': broadcast<unknown>('main'),
  },
  RUNTIME: {
    'runtime:getStatus': request<unknown, unknown>(),
    'runtime:ensure': request<unknown, unknown>(),
    'runtime:progress': broadcast<unknown>('main'),
  },
  STT: {
    'stt:getStatus': request<unknown, unknown>(),
    'stt:getModels': request<unknown, unknown>(),
    'stt:getActiveModel': request<unknown, unknown>(),
    'stt:setModel': request<unknown, unknown>(),
    'stt:downloadModel': request<unknown, unknown>(),
    'stt:cancelDownload': request<unknown, unknown>(),
    'stt:getLanguage': request<unknown, unknown>(),
    'stt:setLanguage': request<unknown, unknown>(),
    'stt:getProviders': request<unknown, unknown>(),
    'stt:getActiveProvider': request<unknown, unknown>(),
    'stt:setProvider': request<unknown, unknown>(),
    'stt:getProviderConfig': request<unknown, unknown>(),
    'stt:setProviderConfig': request<unknown, unknown>(),
    'stt:testConnection': request<unknown, unknown>(),
    'stt:statusChanged': broadcast<unknown>('main'),
    'stt:downloadProgress': broadcast<unknown>('main'),
  },
} as const
