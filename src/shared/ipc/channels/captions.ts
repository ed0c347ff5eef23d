import type { Empty } from '../../popups/payloads.ts'
import { broadcast, oneWay, request } from '../channel.ts'

export const captionsChannels = {
  CAPTION: {
    'caption:start': request<unknown, unknown>(),
    'caption:stop': request<unknown, unknown>(),
    'caption:getState': request<unknown, unknown>(),
    'caption:setConfig': request<unknown, unknown>(),
    'caption:getConfig': request<unknown, unknown>(),
    'caption:systemAudioData': oneWay<unknown>('page'),
    'caption:segment': broadcast<unknown, 'main-and-popup'>('main-and-popup'),
    'caption:segmentUpdated': broadcast<unknown, 'main-and-popup'>('main-and-popup'),
    'caption:delta': broadcast<unknown, 'main-and-popup'>('main-and-popup'),
    'caption:stateChanged': broadcast<unknown, 'main-and-popup'>('main-and-popup'),
    'caption:startSystemAudio': broadcast<unknown, 'main'>('main'),
    'caption:stopSystemAudio': broadcast<unknown, 'main'>('main'),
    'caption:config': broadcast<unknown, 'popup'>('popup'),
  },
  SYSTEM_AUDIO: {
    'system-audio:enable-loopback': request<unknown, unknown>(),
    'system-audio:disable-loopback': request<unknown, unknown>(),
  },
  POPUP_CAPTION: {
    'captionPopup:setInteractive': oneWay<boolean>('popup'),
    'captionPopup:dragStart': oneWay('popup'),
    'captionPopup:dragEnd': oneWay('popup'),
    'captionPopup:resetPosition': oneWay('popup'),
    'caption:hide': broadcast<Empty, 'popup'>('popup'),
  },
} as const
