import { broadcast, oneWay, request } from '../channel.ts'

export const captionsChannels = {
  CAPTION: {
    'caption:start': request<unknown, unknown>(),
    'caption:stop': request<unknown, unknown>(),
    'caption:getState': request<unknown, unknown>(),
    'caption:setConfig': request<unknown, unknown>(),
    'caption:getConfig': request<unknown, unknown>(),
    'caption:systemAudioData': oneWay<unknown>('page'),
    'caption:segment': broadcast<unknown>('main-and-popup'),
    'caption:segmentUpdated': broadcast<unknown>('main-and-popup'),
    'caption:delta': broadcast<unknown>('main-and-popup'),
    'caption:stateChanged': broadcast<unknown>('main-and-popup'),
    'caption:startSystemAudio': broadcast<unknown>('main'),
    'caption:stopSystemAudio': broadcast<unknown>('main'),
    'caption:config': broadcast<unknown>('popup'),
  },
  SYSTEM_AUDIO: {
    'system-audio:enable-loopback': request<unknown, unknown>(),
    'system-audio:disable-loopback': request<unknown, unknown>(),
  },
  POPUP_CAPTION: {
    'captionPopup:setInteractive': oneWay<unknown>('popup'),
    'captionPopup:dragStart': oneWay<unknown>('popup'),
    'captionPopup:dragEnd': oneWay<unknown>('popup'),
    'captionPopup:resetPosition': oneWay<unknown>('popup'),
    'caption:hide': broadcast<unknown>('popup'),
  },
} as const
