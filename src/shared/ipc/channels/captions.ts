import type {
  CaptionDelta,
  CaptionOverlayConfig,
  CaptionSegment,
  CaptionSegmentUpdate,
  CaptionState,
} from '../../captions/captions.ts'
import type { Empty } from '../../popups/payloads.ts'
import type { PopupI18nStrings } from '../../popups/texts.ts'
import { broadcast, oneWay, request } from '../channel.ts'

export const captionsChannels = {
  CAPTION: {
    'caption:start': request(),
    'caption:stop': request(),
    'caption:getState': request<void, CaptionState>(),
    'caption:setConfig': request<Partial<CaptionOverlayConfig>>(),
    'caption:getConfig': request<void, CaptionOverlayConfig>(),
    'caption:systemAudioData': oneWay<Uint8Array>('page'),
    'caption:segment': broadcast<CaptionSegment, 'main-and-popup'>('main-and-popup'),
    'caption:segmentUpdated': broadcast<CaptionSegmentUpdate, 'main-and-popup'>('main-and-popup'),
    'caption:delta': broadcast<CaptionDelta, 'main-and-popup'>('main-and-popup'),
    'caption:stateChanged': broadcast<{ state: CaptionState; _i18n?: PopupI18nStrings }, 'main-and-popup'>(
      'main-and-popup',
    ),
    'caption:startSystemAudio': broadcast<Empty, 'main'>('main'),
    'caption:stopSystemAudio': broadcast<Empty, 'main'>('main'),
    'caption:config': broadcast<CaptionOverlayConfig, 'popup'>('popup'),
  },
  SYSTEM_AUDIO: {
    'system-audio:enable-loopback': request(),
    'system-audio:disable-loopback': request(),
  },
  POPUP_CAPTION: {
    'captionPopup:setInteractive': oneWay<boolean>('popup'),
    'captionPopup:dragStart': oneWay('popup'),
    'captionPopup:dragEnd': oneWay('popup'),
    'captionPopup:resetPosition': oneWay('popup'),
    'caption:hide': broadcast<Empty, 'popup'>('popup'),
  },
} as const
