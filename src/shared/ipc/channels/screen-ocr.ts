import type {
  ScreenOcrRecognizedPayload,
  ScreenOcrRequest,
  ScreenOcrResponse,
  ScreenOcrSessionPayload,
} from '../../screen-reading/overlay-messages.ts'
import { oneWay, toPopup } from '../channel.ts'

export const screenOcrChannels = {
  POPUP_SCREEN_OCR: {
    'screenOcr:request': oneWay<ScreenOcrRequest>('popup'),
    'screenOcr:ready': oneWay<{ sessionId: string }>('popup'),
    'screenOcr:dismiss': oneWay<object>('popup'),
    /** Null when the overlay closes. */
    'screenOcr:session': toPopup<ScreenOcrSessionPayload | null>(),
    'screenOcr:recognized': toPopup<ScreenOcrRecognizedPayload>(),
    'screenOcr:response': toPopup<ScreenOcrResponse>(),
    /** The voice has read everything. */
    'screenOcr:spoken': toPopup<object>(),
  },
} as const
