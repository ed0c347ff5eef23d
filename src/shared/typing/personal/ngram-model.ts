import { SENTENCE_BREAK } from '../text/characters.ts'
import { stemTerm } from './terms.ts'

interface PersonalNgramPrediction {
  text: string
  /** "attach" ends the word at the caret; "separate" begins a new one. */
  joint: 'attach' | 'separate'
  support: number
  confidence: number
}

interface NgramPredictSettings {
  minSupport: number
  minConfidence: number
  maxWords: number
  /** For each word after the first. */
  extendConfidence: number
}

interface Pick {
  word: Word
  support: number
  confidence: number
}

interface Word {
  /** In lower case, by which it is found. */
  text: string
  /** As it was written last. */
  form: string
  /** A comma or the like stood behind it then. */
  endsClause: boolean
  count: number
  /** Where it was written last. */
  latest: number
}

type Followers = ReadonlyMap<Word, number>
type Accepts = (word: string) => boolean

/** The end of a word at hand is easy to guess; the next word takes better evidence. */
const MID_WORD: NgramPredictSettings = { minSupport: 1, minConfidence: 0.25, maxWords: 2, extendConfidence: 0.5 }
const WORD_END: NgramPredictSettings = { minSupport: 2, minConfidence: 0.5, maxWords: 2, extendConfidence: 0.5 }
const OPENING_PUNCTUATION = /^["'“‘([]+/
const CLOSING_PUNCTUATION = /["'”’)\],;:~]+$/
const STEM_MIN_CONFIDENCE = 0.5
/** Of the text before the caret; only its last words matter. */
const LONGEST_READ = 1000

/**
 * Which words follow which in what the user writes. It keeps the words as they were written and counts
 * when it is asked: a month's tables of followers would fill the memory, and halt typing while they are made.
 */
export class PersonalNgramModel {
  readonly #words = new Map<string, Word>()
  readonly #byFirstCharacter = new Map<string, Word[]>()
  /** Those that aren't their own stem. */
  readonly #byStem = new Map<string, Word[]>()
  /** Word by word, with null around each sentence. */
  readonly #written: (Word | null)[] = [null]
  /** How often the text of each written word counts. */
  readonly #weights = [0]
  /** Where each written word stood before; 0 for the first time. */
  readonly #earlier = [0]
  #textCount = 0

  get textCount(): number {
    return this.#textCount
  }

  addText(text: string, weight = 1): void {
    const times = Math.max(1, Math.trunc(weight))
    this.#textCount += 1
    for (const sentence of text.split(SENTENCE_BREAK)) {
      for (const written of sentence.split(/\s+/)) {
        const form = bare(written)
        if (!form) continue
        const word = this.#words.get(form.toLowerCase()) ?? this.#learn(form)
        // The first one has the sentence's capital.
        if (this.#written.at(-1)) word.form = form
        word.endsClause = !written.endsWith(form)
        this.#write(word, times, word.latest)
        word.count += times
        word.latest = this.#written.length - 1
      }
      this.#write(null, 0, 0)
    }
  }

  predict(prefix: string, settings: NgramPredictSettings): PersonalNgramPrediction | null {
    const sentence = prefix.slice(-LONGEST_READ).split(SENTENCE_BREAK).at(-1) ?? ''
    const words = sentence
      .split(/\s+/)
      .map((word) => bare(word).toLowerCase())
      .filter(Boolean)
    const isWordEnd = /\s$/.test(sentence)
    // Its end counts as it is: nothing goes on behind a comma, and "l'" only with what follows an apostrophe.
    const partial = isWordEnd ? '' : (sentence.split(/\s/).at(-1) ?? '').replace(OPENING_PUNCTUATION, '')
    if (words.length === 0 || (!isWordEnd && !partial)) return null

    const passes = ({ support, confidence }: Pick) =>
      support >= settings.minSupport && confidence >= settings.minConfidence
    const context = partial ? words.slice(0, -1) : words
    const begun = partial.toLowerCase()
    // "the" needs no end, although "then" has been written too.
    if (this.#words.has(begun)) return null
    const completes: Accepts = (word) => word.length > begun.length && word.startsWith(begun)
    const first =
      this.#next(context, completes, passes) ??
      (partial ? passing(best(this.#beginningLike(begun), completes), passes) : null)
    if (!first) return null

    const chosen = [first.word]
    const extends_ = ({ support, confidence }: Pick) =>
      support >= Math.max(2, settings.minSupport) &&
      confidence >= Math.max(settings.minConfidence, settings.extendConfidence)
    while (chosen.length < settings.maxWords && !chosen.at(-1)?.endsClause) {
      const next = this.#next([...context, ...chosen.map(({ text }) => text)], () => true, extends_)
      if (!next) break
      chosen.push(next.word)
    }
    return {
      text: chosen
        .map(({ form }) => form)
        .join(' ')
        .slice(partial.length),
      joint: partial ? 'attach' : 'separate',
      support: first.support,
      confidence: first.confidence,
    }
  }

  #next(context: readonly string[], accepts: Accepts, passes: (pick: Pick) => boolean): Pick | null {
    const [beforeLast, last] = [context.at(-2), context.at(-1)]
    if (last === undefined) return null
    const word = this.#words.get(last)
    const same = word ? [word] : []
    const stem = stemTerm(last)
    return (
      (beforeLast === undefined ? null : passing(best(this.#after(same, beforeLast), accepts), passes)) ??
      passing(best(this.#after(same), accepts), passes) ??
      (stem === last
        ? null
        : passing(
            best(this.#after(this.#byStem.get(stem) ?? []), accepts),
            (pick) => passes(pick) && pick.confidence >= STEM_MIN_CONFIDENCE,
          ))
    )
  }

  #learn(form: string): Word {
    const text = form.toLowerCase()
    const word = { text, form, endsClause: false, count: 0, latest: 0 }
    this.#words.set(text, word)
    listOf(this.#byFirstCharacter, text.charAt(0)).push(word)
    const stem = stemTerm(text)
    if (stem !== text) listOf(this.#byStem, stem).push(word)
    return word
  }

  #write(word: Word | null, weight: number, earlier: number): void {
    this.#written.push(word)
    this.#weights.push(weight)
    this.#earlier.push(earlier)
  }

  #beginningLike(partial: string): Followers {
    return new Map(this.#byFirstCharacter.get(partial.charAt(0))?.map((word) => [word, word.count]))
  }

  /** What was written after any of the words, in the order of its first time. */
  #after(words: readonly Word[], beforeLast?: string): Followers {
    const places: number[] = []
    for (const { latest } of words) {
      for (let place = latest; place > 0; place = this.#earlier[place] ?? 0) places.push(place)
    }
    const followers = new Map<Word, number>()
    for (const place of places.sort((a, b) => a - b)) {
      const next = this.#written[place + 1]
      if (!next || (beforeLast !== undefined && this.#written[place - 1]?.text !== beforeLast)) continue
      followers.set(next, (followers.get(next) ?? 0) + (this.#weights[place] ?? 0))
    }
    return followers
  }
}

/** What the user usually writes next; null unless their own texts make it clear. */
export function predictPersonalContinuation(model: PersonalNgramModel, prefix: string): PersonalNgramPrediction | null {
  if (/\s$/.test(prefix)) return model.predict(prefix, WORD_END)
  // The blank after a Korean word comes late: its last syllable may still be open.
  return model.predict(prefix, MID_WORD) ?? model.predict(`${prefix} `, WORD_END)
}

function bare(word: string): string {
  return word.replace(OPENING_PUNCTUATION, '').replace(CLOSING_PUNCTUATION, '')
}

function listOf(lists: Map<string, Word[]>, key: string): Word[] {
  let list = lists.get(key)
  if (!list) {
    list = []
    lists.set(key, list)
  }
  return list
}

/** Of equally frequent words the one that was written first. */
function best(followers: Followers, accepts: Accepts): Pick | null {
  let sum = 0
  let winner: { word: Word; support: number } | null = null
  for (const [word, support] of followers) {
    if (!accepts(word.text)) continue
    sum += support
    if (!winner || support > winner.support) winner = { word, support }
  }
  return winner && { ...winner, confidence: winner.support / sum }
}

function passing(pick: Pick | null, passes: (pick: Pick) => boolean): Pick | null {
  return pick && passes(pick) ? pick : null
}
