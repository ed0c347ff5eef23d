const UNITS: [name: string, milliseconds: number][] = [
  ['s', 1000],
  ['ms', 1],
  ['µs', 1e-3],
  ['ns', 1e-6],
]

function duration(milliseconds: number): string {
  const [name, size] = UNITS.find(([, unit]) => Math.abs(milliseconds) >= unit) ?? ['ns', 1e-6]
  return `${Number((milliseconds / size).toPrecision(3))} ${name}`
}

/** Prints what tells whether a person notices: the usual case and the bad one of twenty. Durations in milliseconds. */
export function report(figure: string, durations: number[], fastest?: number): void {
  const sorted = durations.toSorted((one, other) => one - other)
  const at = (share: number) => sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? Number.NaN
  const columns = [`median ${duration(at(0.5))}`, `p95 ${duration(at(0.95))}`, `max ${duration(at(1))}`]
  if (fastest) columns.push(`×${(at(0.5) / fastest).toFixed(2)}`)
  process.stdout.write(
    `${figure.padEnd(64)} ${columns
      .map((column) => column.padEnd(16))
      .join('')
      .trimEnd()}\n`,
  )
}

export const median = (durations: number[]) =>
  durations.toSorted((one, other) => one - other)[Math.ceil(durations.length / 2) - 1] ?? Number.NaN

/**
 * Measures works that take turns, so that a busy moment of the machine strikes all of them, and
 * compares them with the fastest. `repeats` is for works too short for the clock.
 */
export async function compare(
  works: Record<string, () => unknown>,
  { rounds = 100, repeats = 1 } = {},
): Promise<Record<string, number[]>> {
  const durations: Record<string, number[]> = Object.fromEntries(Object.keys(works).map((name) => [name, []]))
  const warmUp = Math.ceil(rounds / 10)
  for (let round = -warmUp; round < rounds; round++) {
    for (const [name, work] of Object.entries(works)) {
      const startedAt = performance.now()
      for (let repeat = 0; repeat < repeats; repeat++) {
        const working = work()
        if (working instanceof Promise) await working
      }
      if (round >= 0) durations[name]?.push((performance.now() - startedAt) / repeats)
    }
  }
  const fastest = Object.keys(works).length > 1 ? Math.min(...Object.values(durations).map(median)) : undefined
  for (const [name, list] of Object.entries(durations)) report(name, list, fastest)
  return durations
}
