import { oneWay, toPopup } from '../channel.ts'

export const screenOcrChannels = {
  POPUP_SCREEN_OCR: {
    'screenOcr:request': oneWay<unknown>('popup'),
    'screenOcr:ready': oneWay<unknown>('popup'),
    'screenOcr:dismiss': oneWay<unknown>('popup'),
    'screenOcr:session': toPopup<unknown>(),
    'screenOcr:recognized': toPopup<unknown>(),
    'screenOcr:response': toPopup<unknown>(),
  },
} as const
