const FENCE = '```'
const MIN_BOUND = 4000
const BOUND_FACTOR = 8

const lengthOf = (text: string) => [...text].length

/** Vision models like to wrap what they read in a code fence. One that stood on the screen stays. */
export function unwrapOcrCodeFence(raw: string, source: string): string {
  const lines = raw.split('\n')
  if (lines.length < 3 || source.includes(FENCE)) return raw
  if (!/^```[a-z0-9_+.-]*$/i.test(lines[0]?.trim() ?? '') || lines.at(-1)?.trim() !== FENCE) return raw
  const body = lines.slice(1, -1).join('\n')
  return body.includes(FENCE) ? raw : body
}

/** A model that runs away repeats itself for pages. */
export function isPrecisionOutputWithinBounds(raw: string, source: string): boolean {
  return lengthOf(raw) <= Math.max(MIN_BOUND, BOUND_FACTOR * lengthOf(source))
}
