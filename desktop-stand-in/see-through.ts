import { setTimeout as pause } from 'node:timers/promises'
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
  const stopping = new AbortController()
  const follow = async () => {
    let last = ''
    while (!stopping.signal.aborted) {
      try {
        const painted = await page.evaluate(findNextPainted, last)
        if (stopping.signal.aborted) return
        cut(painted.flatMap(rowsOf))
        last = JSON.stringify(painted)
      } catch {
        // Between two pages there is nothing to see.
        if (page.isClosed()) return
        last = ''
        await pause(30)
      }
    }
  }
  cut([])
  void follow()
  return () => stopping.abort()
}

/**
 * Runs in the page: the outermost elements with a background of their own, as soon as they differ from the
 * last ones. The page tells by itself, since asking it again and again keeps three processes busy.
 */
function findNextPainted(last: string): Promise<Painted[]> {
  const visit = (element: Element): Painted[] => {
    const { display, opacity, visibility, backgroundColor, borderTopLeftRadius } = getComputedStyle(element)
    if (display === 'none' || opacity === '0') return []
    if (visibility !== 'visible' || /^transparent$|, 0\)$/.test(backgroundColor)) {
      return [...element.children].flatMap(visit)
    }
    const { x, y, width, height } = element.getBoundingClientRect()
    return [{ x, y, width, height, radius: Number.parseFloat(borderTopLeftRadius) || 0 }]
  }
  const isMoving = () =>
    document
      .getAnimations()
      .some(({ playState, effect }) => playState === 'running' && effect?.getComputedTiming().endTime !== Infinity)

  return new Promise((resolve) => {
    const done = new AbortController()
    let isLookingSoon = false
    const look = () => {
      isLookingSoon = false
      const painted = visit(document.body)
      if (JSON.stringify(painted) === last) {
        if (isMoving()) lookSoon()
        return
      }
      done.abort()
      changes.disconnect()
      resolve(painted)
    }
    const lookSoon = () => {
      if (isLookingSoon || done.signal.aborted) return
      isLookingSoon = true
      setTimeout(look, 30)
    }
    const changes = new MutationObserver(lookSoon)
    changes.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
    for (const event of ['load', 'resize', 'transitionrun', 'animationstart']) {
      addEventListener(event, lookSoon, { capture: true, signal: done.signal })
    }
    look()
  })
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
