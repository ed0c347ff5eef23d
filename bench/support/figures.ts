/** A line of the table that `npm run bench` prints. */
export function tell(figure: string, value: string): void {
  process.stdout.write(`${figure.padEnd(60)} ${value}\n`)
}

/** The usual case, and the worst of twenty. Durations in milliseconds. */
export function tellDurations(figure: string, durations: number[]): void {
  tell(figure, `${readable(at(0.5, durations))}, worst of twenty ${readable(at(0.95, durations))}`)
}

export const median = (durations: number[]) => at(0.5, durations)

export function readable(duration: number): string {
  const round = (number: number) => Number(number.toPrecision(2))
  return duration < 1000 ? `${round(duration)} ms` : `${round(duration / 1000)} s`
}

export async function timed(work: () => unknown): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

function at(share: number, durations: number[]): number {
  const sorted = durations.toSorted((one, other) => one - other)
  return sorted[Math.ceil(sorted.length * share) - 1] ?? Number.NaN
}
