/** Texts with numbers, in one long string: a language has hundreds of thousands, and each as an object takes much memory. */
export class SortedTable {
  /** In the order of their characters, each on a line of its own. */
  readonly #text: string
  readonly #starts: Uint32Array
  readonly #values: Uint16Array
  readonly longest: number

  /** A text may come more than once. */
  constructor(texts: readonly string[], values: ArrayLike<number>) {
    const order = Array.from(texts.keys()).sort((a, b) => compare(texts[a] ?? '', texts[b] ?? ''))
    const sorted = order.map((index) => texts[index] ?? '')
    this.#text = `${sorted.join('\n')}\n`
    this.#values = Uint16Array.from(order, (index) => values[index] ?? 0)
    this.#starts = new Uint32Array(sorted.length)
    let [start, longest] = [0, 0]
    for (const [index, { length }] of sorted.entries()) {
      this.#starts[index] = start
      start += length + 1
      longest = Math.max(longest, length)
    }
    this.longest = longest
  }

  find(text: string): number[] {
    const found: number[] = []
    const line = `${text}\n`
    for (let place = this.#placeOf(line); this.#text.startsWith(line, this.#starts[place] ?? Infinity); place += 1) {
      found.push(this.#values[place] ?? 0)
    }
    return found
  }

  begins(text: string): boolean {
    return this.#text.startsWith(text, this.#starts[this.#placeOf(text)] ?? Infinity)
  }

  /** The first entry that doesn't come before this text. */
  #placeOf(text: string): number {
    let [low, high] = [0, this.#starts.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      if (this.#comesBefore(this.#starts[middle] ?? 0, text)) low = middle + 1
      else high = middle
    }
    return low
  }

  #comesBefore(start: number, text: string): boolean {
    for (let index = 0; index < text.length; index += 1) {
      const difference = this.#text.charCodeAt(start + index) - text.charCodeAt(index)
      if (difference !== 0) return difference < 0
    }
    return false
  }
}

function compare(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}
