import type { InputActivityBucket } from '../../shared/typing/input-telemetry.ts'

interface Position {
  x: number
  y: number
}

const DOUBLE_CLICK_MS = 400
const DOUBLE_CLICK_PX = 6
const MIN_MOVE_PX = 2

/** Counts what the pointer does; where it was is forgotten with the next event. */
export class MouseTravel {
  #position: Position | null = null
  #click: (Position & { button: unknown; at: number }) | null = null

  press({ x, y, button }: Position & { button: unknown }, now: number): Partial<InputActivityBucket> {
    const last = this.#click
    this.#click = { x, y, button, at: now }
    const isDouble =
      last !== null &&
      last.button === button &&
      now - last.at < DOUBLE_CLICK_MS &&
      manhattanDistance(last, { x, y }) < DOUBLE_CLICK_PX
    return isDouble ? { doubleClicks: 1 } : { clicks: 1 }
  }

  release({ x, y }: Position): void {
    this.#position = { x, y }
  }

  /** Null for a move that is too small to count. */
  move({ x, y }: Position): Partial<InputActivityBucket> | null {
    const travelled = this.#position ? manhattanDistance(this.#position, { x, y }) : 0
    this.#position = { x, y }
    return travelled >= MIN_MOVE_PX ? { mouseDistancePx: travelled } : null
  }
}

function manhattanDistance(a: Position, b: Position): number {
  return Math.abs(a.x - b.x) + Math.abs(a.y - b.y)
}
