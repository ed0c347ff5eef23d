/** Long lists are kept as text: one word after another, whatever blanks and lines lie between. */
export function wordList(text: string): ReadonlySet<string> {
  return new Set(text.trim().split(/\s+/))
}

/** The same for pairs, written "left=right". */
export function wordPairs(text: string): ReadonlyMap<string, string> {
  return new Map(Array.from(wordList(text), (pair) => pair.split('=') as [string, string]))
}
