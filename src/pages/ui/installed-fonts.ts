/**
 * Those of a list that there are. Linux looks up each missing font anew for each size and weight of text, which takes
 * longer than all else in drawing a page.
 */
export function installedFonts(list: string): string[] {
  const families = list.split(',')
  const pen = document.createElement('canvas').getContext('2d')
  if (!pen) return families
  const widthIn = (fonts: string) => {
    pen.font = `50px ${fonts}`
    return pen.measureText('Widths differ').width
  }
  const otherwise = widthIn('monospace')
  return families.filter((family) => widthIn(`${family},monospace`) !== otherwise)
}
