export const BAR_COUNT = 9
export const LOWEST_BAR = 2
const HIGHEST_BAR = 22

/** The middle bar swings fully, the outermost ones never leave the ground. */
const WEIGHTS = Array.from({ length: BAR_COUNT }, (_, index) => Math.cos((((index - 4) / 4) * Math.PI) / 2))

/** Each bar goes half the way to where the level and a little chance want it. `chance` answers 0 to 1. */
export function nextBarHeights(heights: readonly number[], level: number, chance = Math.random): number[] {
  return heights.map((height, index) => {
    const base = level * HIGHEST_BAR * (WEIGHTS[index] ?? 0)
    const target = Math.min(Math.max(base + base * 0.35 * (chance() * 2 - 1), LOWEST_BAR), HIGHEST_BAR)
    return height + (target - height) * 0.5
  })
}

export function levelFrom(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : 0
}
