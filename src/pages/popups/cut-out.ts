import type { Rectangle } from '../../shared/popups/placement.ts'

/**
 * The whole pixels of a page that hold all of a panel. Its edges are drawn on the display's own pixels, of which an
 * enlarged display has more.
 */
export function pixelsAround(
  { left, top, right, bottom }: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>,
  scale: number,
): Rectangle {
  const drawnAt = (edge: number) => Math.round(edge * scale) / scale
  const [x, y] = [Math.floor(drawnAt(left)), Math.floor(drawnAt(top))]
  return { x, y, width: Math.ceil(drawnAt(right)) - x, height: Math.ceil(drawnAt(bottom)) - y }
}
