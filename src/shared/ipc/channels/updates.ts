import type { UpdateStatus } from '../../updates/update-status.ts'
import { request, toMainWindow } from '../channel.ts'

export const updatesChannels = {
  APP_UPDATE: {
    'appUpdate:getStatus': request<void, UpdateStatus>(),
    'appUpdate:check': request<void, UpdateStatus>(),
    'appUpdate:download': request<void, UpdateStatus>(),
    'appUpdate:install': request<void, UpdateStatus>(),
    'appUpdate:statusChanged': toMainWindow<UpdateStatus>(),
  },
} as const
