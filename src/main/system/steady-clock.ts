/**
 * The time of day as it was when the program started, and what has passed since. Setting the computer's clock doesn't
 * move it, so that what is said later also stands later.
 */
export function steadyNow(): number {
  return Math.round(performance.timeOrigin + performance.now())
}
