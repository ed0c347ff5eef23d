/** A shorter text is not to blame for what a model does with it. */
const SHORTEST_DIVIDED = 1000

/** Cut at the line, else at the sentence, that ends closest to the middle; nothing where there is none near it. */
export function halvesOf(text: string): [first: string, gap: string, second: string] | undefined {
  if (text.length < SHORTEST_DIVIDED) return undefined
  const middle = text.length / 2
  const offset = ({ index }: RegExpExecArray) => Math.abs(index - middle)
  for (const end of [/\n+/g, /(?<=[.!?])\s+|(?<=[。？！])/g, /\s+/g]) {
    const [best] = Array.from(text.matchAll(end)).toSorted((one, other) => offset(one) - offset(other))
    if (best && offset(best) < middle / 2) {
      return [text.slice(0, best.index), best[0], text.slice(best.index + best[0].length)]
    }
  }
  return undefined
}
