import { SortedTable } from './sorted-table.ts'

/** What an ending or a beginning asks of the word that it is put to. */
interface AffixRule {
  /** Taken off the word before. */
  strip: string
  flag: string
  /** What the word must look like; null for any. */
  condition: RegExp | null
  /** Flags of what may follow the affix itself. */
  next: ReadonlySet<string>
}

/** A flag of the words that may stand at this place of a compound. */
interface CompoundPart {
  flag: string
  mayLack: boolean
  mayRepeat: boolean
}

const NO_FLAGS: ReadonlySet<string> = new Set()

class TableEntries {
  readonly #texts: string[] = []
  readonly #values: number[] = []

  add(text: string, value: number): void {
    this.#texts.push(text)
    this.#values.push(value)
  }

  toTable(): SortedTable {
    return new SortedTable(this.#texts, this.#values)
  }
}

/** A Hunspell dictionary for the one question whether a word is written like this, whatever its capitals. */
export class SpellingDictionary {
  readonly #words: SortedTable
  readonly #suffixes: SortedTable
  readonly #prefixes: SortedTable
  readonly #rules: AffixRule[] = []
  readonly #ruleIndexes = new Map<string, number>()
  readonly #flagSets: ReadonlySet<string>[] = [NO_FLAGS]
  readonly #flagSetIndexes = new Map([['', 0]])
  readonly #compounds: CompoundPart[][] = []
  /** Flags that only endings lead to. */
  readonly #followingFlags: ReadonlySet<string>
  readonly #aliases: string[] = []
  readonly #special = new Map<string, string>()
  #flagFormat = ''
  #isHangul = false

  /** Takes both files line by line: as a whole they are large. */
  constructor(affixes: Iterable<string>, words: Iterable<string>) {
    const suffixes = new TableEntries()
    const prefixes = new TableEntries()
    for (const line of affixes) {
      if (line.startsWith('SFX')) this.#readAffix(line, suffixes)
      else if (line.startsWith('PFX')) this.#readAffix(line, prefixes)
      else this.#readSetting(line)
    }
    this.#suffixes = suffixes.toTable()
    this.#prefixes = prefixes.toTable()
    this.#followingFlags = new Set(this.#rules.flatMap(({ next }) => [...next]))
    const entries = new TableEntries()
    for (const line of words) if (line) this.#readWord(line, entries)
    this.#words = entries.toTable()
  }

  has(word: string): boolean {
    const folded = this.#fold(word)
    const direct = this.#flagsOf(folded)
    if (direct.some((flags) => this.#is('FORBIDDENWORD', flags))) return false
    return (
      direct.some((flags) => !this.#is('NEEDAFFIX', flags) && !this.#is('ONLYINCOMPOUND', flags)) ||
      this.#hasSuffix(folded) ||
      this.#hasPrefix(folded) ||
      this.#compounds.some((parts) => this.#isCompound(folded, parts))
    )
  }

  /** Whether a word of the list begins with these letters. */
  begins(letters: string): boolean {
    return this.#words.begins(this.#fold(letters))
  }

  #readSetting(line: string): void {
    const [kind = '', value = ''] = line.split(/\s+/, 2)
    if (kind === 'LANG') this.#isHangul = value === 'ko'
    else if (kind === 'FLAG') this.#flagFormat = value
    else if (kind === 'AF') this.#aliases.push(value)
    else if (kind === 'COMPOUNDRULE') this.#readCompound(value)
    else if (/^(?:FORBIDDENWORD|NEEDAFFIX|ONLYINCOMPOUND)$/.test(kind)) this.#special.set(kind, value)
  }

  #readAffix(line: string, entries: TableEntries): void {
    const [kind, flag = '', strip = '', adds = '', condition = '.'] = line.split(/\s+/)
    // It only begins a group.
    if (/^[YN]$/.test(strip) && /^\d+$/.test(adds)) return
    const [added = '', following = ''] = adds.split('/')
    const key = [kind, flag, strip, condition, following].join(' ')
    let rule = this.#ruleIndexes.get(key)
    if (rule === undefined) {
      const [start, end] = kind === 'SFX' ? ['', '$'] : ['^', '']
      rule = this.#rules.push({
        flag,
        strip: strip === '0' ? '' : this.#fold(strip),
        // What is taken off must be there anyway.
        condition:
          condition === '.' || condition === strip
            ? null
            : new RegExp(start + this.#fold(condition).replaceAll('-', '\\-') + end, 'u'),
        next: this.#flagSets[this.#indexOfFlags(following)] ?? NO_FLAGS,
      })
      this.#ruleIndexes.set(key, rule)
    }
    entries.add(added === '0' ? '' : this.#fold(added), rule - 1)
  }

  #readWord(line: string, entries: TableEntries): void {
    const [entry = ''] = line.split(/[\t ]/, 1)
    // A slash may also be the word itself.
    const slash = entry.indexOf('/', 1)
    const [word, flags] = slash < 0 ? [entry, ''] : [entry.slice(0, slash), entry.slice(slash + 1)]
    entries.add(this.#fold(word), this.#indexOfFlags(flags))
  }

  #readCompound(rule: string): void {
    const parts = Array.from(rule.matchAll(/\((.+?)\)([?*]?)/g), ([, flag = '', count]) => ({
      flag,
      mayLack: count !== '',
      mayRepeat: count === '*',
    }))
    if (parts.length > 1) this.#compounds.push(parts)
  }

  #indexOfFlags(text: string): number {
    const known = this.#flagSetIndexes.get(text)
    if (known !== undefined) return known
    const index = this.#flagSets.push(this.#parseFlags(text)) - 1
    this.#flagSetIndexes.set(text, index)
    return index
  }

  #parseFlags(text: string): ReadonlySet<string> {
    // The first alias is their number.
    const flags = this.#aliases[Number(text)] ?? text
    if (this.#flagFormat === 'num') return new Set(flags.split(','))
    return new Set(this.#flagFormat === 'long' ? flags.match(/../gs) : flags)
  }

  /** Korean dictionaries list the letters of the syllables. */
  #fold(text: string): string {
    return this.#isHangul ? text.normalize('NFD') : text.toLowerCase().replaceAll('\u2019', "'")
  }

  #is(kind: string, flags: ReadonlySet<string>): boolean {
    const flag = this.#special.get(kind)
    return flag !== undefined && flags.has(flag)
  }

  /** Of each word that is written so. */
  #flagsOf(word: string): ReadonlySet<string>[] {
    return this.#words.find(word).map((index) => this.#flagSets[index] ?? NO_FLAGS)
  }

  /** With the needed flag, if there is one, at the stem or at the ending; `last` is an ending taken off before. */
  #hasSuffix(word: string, needed?: string, last?: string): boolean {
    for (let length = Math.min(this.#suffixes.longest, word.length); length >= 0; length -= 1) {
      const rest = word.slice(0, word.length - length)
      const stems = new Map<string, ReadonlySet<string>[]>()
      for (const index of this.#suffixes.find(word.slice(rest.length))) {
        const rule = this.#rules[index]
        const stem = rest + (rule?.strip ?? '')
        if (!rule || !stem || (last !== undefined && !rule.next.has(last))) continue
        const known = stems.get(stem) ?? this.#flagsOf(stem)
        stems.set(stem, known)
        const isAllowed = known.some(
          (flags) =>
            flags.has(rule.flag) &&
            (needed === undefined || flags.has(needed) || rule.next.has(needed)) &&
            !this.#is('FORBIDDENWORD', flags),
        )
        const mayFollow = last === undefined && this.#followingFlags.has(rule.flag)
        if ((!isAllowed && !mayFollow) || rule.condition?.test(stem) === false) continue
        if (isAllowed || this.#hasSuffix(stem, needed, rule.flag)) return true
      }
    }
    return false
  }

  #hasPrefix(word: string): boolean {
    for (let length = 1; length <= this.#prefixes.longest && length < word.length; length += 1) {
      for (const index of this.#prefixes.find(word.slice(0, length))) {
        const rule = this.#rules[index]
        const stem = (rule?.strip ?? '') + word.slice(length)
        if (!rule || rule.condition?.test(stem) === false) continue
        if (this.#flagsOf(stem).some((flags) => flags.has(rule.flag)) || this.#hasSuffix(stem, rule.flag)) return true
      }
    }
    return false
  }

  #isCompound(word: string, parts: readonly CompoundPart[]): boolean {
    const [part, ...others] = parts
    if (!part || !word) return !word && parts.every(({ mayLack }) => mayLack)
    if (part.mayLack && this.#isCompound(word, others)) return true
    for (let length = 1; length < word.length; length += 1) {
      if (!this.#flagsOf(word.slice(0, length)).some((flags) => flags.has(part.flag))) continue
      if (this.#isCompound(word.slice(length), part.mayRepeat ? parts : others)) return true
    }
    const isLast = others.every(({ mayLack }) => mayLack)
    return isLast && (this.#flagsOf(word).some((flags) => flags.has(part.flag)) || this.#hasSuffix(word, part.flag))
  }
}
