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

const TIME = /\[\d+:\d\d\]/g

/**
 * Small models name the first ten things and stop, however much there is. A document that tells when something was
 * said shows it.
 */
export function stopsEarly(transcript: string, document: string): boolean {
  const places = Array.from(document.matchAll(TIME), ([time]) => transcript.lastIndexOf(time))
  return places.length > 0 && Math.max(...places) < transcript.length * 0.8
}

/** Documents of one form as one: what stands under the same heading comes together, and nothing is lost. */
export function joinSections(documents: readonly string[]): string {
  const sections = new Map<string, string>()
  for (const section of documents.flatMap((document) => document.trim().split(/\n(?=#{1,6} )/))) {
    const [, heading = '', text = ''] = /^(#{1,6} [^\n]*)?\n*(.*)$/s.exec(section.trim()) ?? []
    const known = sections.get(heading)
    // What both say, such as the head of a table, is written once.
    const lines = text.split('\n').filter((line) => !line || !known?.split('\n').includes(line))
    sections.set(heading, [known, lines.join('\n')].filter(Boolean).join('\n'))
  }
  return [...sections].map(([heading, text]) => [heading, text].filter(Boolean).join('\n')).join('\n\n')
}
