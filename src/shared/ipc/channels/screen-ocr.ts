import { broadcast, oneWay } from '../channel.ts'

export const screenOcrChannels = {
  POPUP_SCREEN_OCR: {
    'screenOcr:request': oneWay<unknown>('popup'),
    'screenOcr:ready': oneWay<unknown>('popup'),
    'screenOcr:dismiss': oneWay<unknown>('popup'),
    'screenOcr:session': broadcast<unknown, 'popup'>('popup'),
    'screenOcr:recognized': broadcast<unknown, 'popup'>('popup'),
    'screenOcr:response': broadcast<unknown, 'popup'>('popup'),
  },
} as const
