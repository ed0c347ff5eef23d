import { broadcast, oneWay } from '../channel.ts'

export const screenOcrChannels = {
  POPUP_SCREEN_OCR: {
    'screenOcr:request': oneWay<unknown>('popup'),
    'screenOcr:ready': oneWay<unknown>('popup'),
    'screenOcr:dismiss': oneWay<unknown>('popup'),
    'screenOcr:session': broadcast<unknown>('popup'),
    'screenOcr:recognized': broadcast<unknown>('popup'),
    'screenOcr:response': broadcast<unknown>('popup'),
  },
} as const
