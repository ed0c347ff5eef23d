/** Those of the other systems, which a Linux hardly has. */
const ELSEWHERE = /apple|BlinkMac|Segoe|Helvetica|Malgun/i

/**
 * The first of a list that there is, or none. Linux looks up each missing font anew for each size and weight of text, which
 * takes longer than all else in drawing a page; and once is long enough that only likely ones are asked for.
 */
export function installedFont(list: string): string {
  const pen = document.createElement('canvas').getContext('2d')
  if (!pen) return ''
  const widthIn = (fonts: string) => {
    pen.font = `50px ${fonts}`
    return pen.measureText('Widths differ').width
  }
  const otherwise = widthIn('monospace')
  const isThere = (family: string) => !ELSEWHERE.test(family) && widthIn(`${family},monospace`) !== otherwise
  return list.split(',').find(isThere) ?? ''
}
