import type {
  CaptionDelta,
  CaptionOverlayConfig,
  CaptionSegment,
  CaptionSegmentUpdate,
  CaptionSessionSummary,
  CaptionState,
} from '../../captions/captions.ts'
import type { Empty } from '../../popups/payloads.ts'
import type { PopupI18nStrings } from '../../popups/texts.ts'
import { bridged, oneWay, request, toMainWindow, toMainWindowAndPopup, toPopup, withoutPage } from '../channel.ts'

export const captionsChannels = {
  CAPTION: {
    'caption:start': request(),
    'caption:stop': request(),
    'caption:getState': request<void, CaptionState>(),
    'caption:setConfig': request<Partial<CaptionOverlayConfig>>(),
    'caption:getConfig': withoutPage(request<void, CaptionOverlayConfig>()),
    'caption:systemAudioData': bridged({ as: 'caption.sendSystemAudioData' }, oneWay<Uint8Array>('page')),
    'caption:systemAudioFailed': bridged({ as: 'caption.failSystemAudio' }, oneWay('page')),
    'caption:segment': toMainWindowAndPopup<CaptionSegment>(),
    'caption:segmentUpdated': toMainWindowAndPopup<CaptionSegmentUpdate>(),
    'caption:delta': toMainWindowAndPopup<CaptionDelta>(),
    'caption:stateChanged': toMainWindowAndPopup<{ state: CaptionState; _i18n?: PopupI18nStrings }>(),
    'caption:sessionSaved': withoutPage(toMainWindow<CaptionSessionSummary>()),
    'caption:startSystemAudio': toMainWindow<Empty>(),
    'caption:stopSystemAudio': toMainWindow<Empty>(),
    'caption:config': toPopup<CaptionOverlayConfig>(),
  },
  SYSTEM_AUDIO: {
    'system-audio:enable-loopback': bridged({ as: 'caption.enableLoopback' }, request()),
    'system-audio:disable-loopback': bridged({ as: 'caption.disableLoopback' }, request()),
  },
  POPUP_CAPTION: {
    'captionPopup:setInteractive': oneWay<boolean>('popup'),
    'captionPopup:dragStart': oneWay('popup'),
    'captionPopup:dragEnd': oneWay('popup'),
    'captionPopup:resetPosition': oneWay('popup'),
    'caption:hide': toPopup<Empty>(),
  },
} as const
