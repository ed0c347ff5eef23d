import type { Page } from 'playwright-core'

interface Painted {
  x: number
  y: number
  width: number
  height: number
  radius: number
}

type Row = [x: number, y: number, width: number, height: number]

/**
 * Without a compositor an X window has no transparent parts. A window that asks for them is cut to what
 * its page paints instead, corners included, for as long as it shows.
 */
export function cutToPaintedArea(page: Page, cut: (rows: Row[]) => void): () => void {
  let last = ''
  let isLooking = false
  const look = async () => {
    if (isLooking) return
    isLooking = true
    try {
      const painted = await page.evaluate(findPainted)
      const now = JSON.stringify(painted)
      if (now !== last) cut(painted.flatMap(rowsOf))
      last = now
    } catch {
      // Between two pages there is nothing to see.
    }
    isLooking = false
  }
  cut([])
  void look()
  const timer = setInterval(look, 30).unref()
  return () => clearInterval(timer)
}

/** Runs in the page: the outermost elements with a background of their own. */
function findPainted(): Painted[] {
  const visit = (element: Element): Painted[] => {
    const { display, opacity, visibility, backgroundColor, borderTopLeftRadius } = getComputedStyle(element)
    if (display === 'none' || opacity === '0') return []
    if (visibility !== 'visible' || /^transparent$|, 0\)$/.test(backgroundColor)) {
      return [...element.children].flatMap(visit)
    }
    const { x, y, width, height } = element.getBoundingClientRect()
    return [{ x, y, width, height, radius: Number.parseFloat(borderTopLeftRadius) || 0 }]
  }
  return visit(document.body)
}

function rowsOf({ x, y, width, height, radius }: Painted): Row[] {
  const left = Math.round(x)
  const top = Math.round(y)
  const right = Math.round(x + width)
  const bottom = Math.round(y + height)
  const corner = Math.round(Math.min(radius, width / 2, height / 2))
  const rows: Row[] = [[left, top + corner, right - left, bottom - top - 2 * corner]]
  for (let row = 0; row < corner; row += 1) {
    const inset = Math.round(corner - Math.sqrt(corner ** 2 - (corner - row - 0.5) ** 2))
    for (const line of [top + row, bottom - 1 - row]) rows.push([left + inset, line, right - left - 2 * inset, 1])
  }
  return rows
}
