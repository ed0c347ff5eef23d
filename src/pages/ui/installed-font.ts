import { FONT_SANS } from '../../shared/theme/scales.ts'
import { desktopApi } from '../desktop-api.ts'

/** Those of the other systems, which a Linux hardly has. */
const ELSEWHERE = /apple|BlinkMac|Segoe|Helvetica|Malgun/i

/**
 * The first of the program's fonts that this Linux has, as `fontsFor` wants it. To look takes longer than much else in
 * drawing the first page: with one that is known it is only done afterwards, for the next start.
 */
export function chooseLinuxFont(known: unknown): string | null {
  if (desktopApi.platform !== 'linux') return null
  const chosen = typeof known === 'string' ? known : findFont()
  requestIdleCallback(() => {
    const found = findFont()
    if (found !== known) desktopApi.config.set({ key: 'linuxFont', value: found }).catch(() => undefined)
  })
  return chosen
}

function findFont(): string {
  const pen = document.createElement('canvas').getContext('2d')
  if (!pen) return ''
  const widthIn = (fonts: string) => {
    pen.font = `50px ${fonts}`
    return pen.measureText('Widths differ').width
  }
  const otherwise = widthIn('monospace')
  const isThere = (family: string) => !ELSEWHERE.test(family) && widthIn(`${family},monospace`) !== otherwise
  return FONT_SANS.split(',').find(isThere) ?? ''
}
