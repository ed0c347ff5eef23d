import { SENTENCE_BREAK } from '../text/characters.ts'
import { stemTerm } from './terms.ts'

export interface PersonalNgramPrediction {
  text: string
  /** "attach" ends the word at the caret; "separate" begins a new one. */
  joint: 'attach' | 'separate'
  support: number
  confidence: number
}

interface PredictSettings {
  minSupport: number
  minConfidence: number
  maxWords: number
  /** For each word after the first. */
  extendConfidence: number
}

interface Pick {
  word: string
  support: number
  confidence: number
}

type Followers = Map<string, number>
type Accepts = (word: string) => boolean

/** The end of a word at hand is easy to guess; the next word takes better evidence. */
const MID_WORD: PredictSettings = { minSupport: 1, minConfidence: 0.25, maxWords: 2, extendConfidence: 0.5 }
const WORD_END: PredictSettings = { minSupport: 2, minConfidence: 0.5, maxWords: 2, extendConfidence: 0.5 }
const EDGE_PUNCTUATION = /^["'“‘([]+|["'”’)\],;:~]+$/g
const STEM_MIN_CONFIDENCE = 0.5
/** Of the text before the caret; only its last words matter. */
const LONGEST_READ = 1000

/** Which words follow which in what the user writes. */
export class PersonalNgramModel {
  readonly #words: Followers = new Map()
  readonly #afterOne = new Map<string, Followers>()
  readonly #afterTwo = new Map<string, Followers>()
  readonly #afterStem = new Map<string, Followers>()
  #textCount = 0

  get textCount(): number {
    return this.#textCount
  }

  addText(text: string, weight = 1): void {
    const times = Math.max(1, Math.trunc(weight))
    this.#textCount += 1
    for (const sentence of text.split(SENTENCE_BREAK)) {
      let beforeLast: string | undefined
      let last: string | undefined
      for (const word of tokenize(sentence)) {
        count(this.#words, word, times)
        if (last !== undefined) {
          count(followersOf(this.#afterOne, last), word, times)
          const stem = stemTerm(last)
          if (stem !== last) count(followersOf(this.#afterStem, stem), word, times)
          if (beforeLast !== undefined) count(followersOf(this.#afterTwo, `${beforeLast} ${last}`), word, times)
        }
        beforeLast = last
        last = word
      }
    }
  }

  predict(prefix: string, settings: PredictSettings): PersonalNgramPrediction | null {
    const sentence = prefix.slice(-LONGEST_READ).split(SENTENCE_BREAK).at(-1) ?? ''
    const words = tokenize(sentence)
    const partial = /\s$/.test(sentence) ? '' : (words.at(-1) ?? '')
    if (words.length === 0) return null

    const passes = ({ support, confidence }: Pick) =>
      support >= settings.minSupport && confidence >= settings.minConfidence
    const context = partial ? words.slice(0, -1) : words
    const completes: Accepts = (word) => word.length > partial.length && word.startsWith(partial)
    const first =
      this.#next(context, completes, passes) ?? (partial ? passing(best(this.#words, completes), passes) : null)
    if (!first) return null

    const chosen = [first.word]
    const extends_ = ({ support, confidence }: Pick) =>
      support >= Math.max(2, settings.minSupport) &&
      confidence >= Math.max(settings.minConfidence, settings.extendConfidence)
    while (chosen.length < settings.maxWords) {
      const next = this.#next([...context, ...chosen], () => true, extends_)
      if (!next) break
      chosen.push(next.word)
    }
    return {
      text: chosen.join(' ').slice(partial.length),
      joint: partial ? 'attach' : 'separate',
      support: first.support,
      confidence: first.confidence,
    }
  }

  #next(context: readonly string[], accepts: Accepts, passes: (pick: Pick) => boolean): Pick | null {
    const last = context.at(-1)
    if (last === undefined) return null
    const stem = stemTerm(last)
    return (
      (context.length >= 2 ? passing(best(this.#afterTwo.get(context.slice(-2).join(' ')), accepts), passes) : null) ??
      passing(best(this.#afterOne.get(last), accepts), passes) ??
      (stem === last
        ? null
        : passing(
            best(this.#afterStem.get(stem), accepts),
            (pick) => passes(pick) && pick.confidence >= STEM_MIN_CONFIDENCE,
          ))
    )
  }
}

/** What the user usually writes next; null unless their own texts make it clear. */
export function predictPersonalContinuation(model: PersonalNgramModel, prefix: string): PersonalNgramPrediction | null {
  if (/\s$/.test(prefix)) return model.predict(prefix, WORD_END)
  // The blank after a Korean word comes late: its last syllable may still be open.
  return model.predict(prefix, MID_WORD) ?? model.predict(`${prefix} `, WORD_END)
}

function tokenize(sentence: string): string[] {
  return sentence
    .split(/\s+/)
    .map((word) => word.replace(EDGE_PUNCTUATION, '').toLowerCase())
    .filter(Boolean)
}

function followersOf(table: Map<string, Followers>, context: string): Followers {
  let followers = table.get(context)
  if (!followers) {
    followers = new Map()
    table.set(context, followers)
  }
  return followers
}

function count(followers: Followers, word: string, times: number): void {
  followers.set(word, (followers.get(word) ?? 0) + times)
}

/** Of equally frequent words the one that was counted first. */
function best(followers: Followers | undefined, accepts: Accepts): Pick | null {
  let sum = 0
  let winner: { word: string; support: number } | null = null
  for (const [word, support] of followers ?? []) {
    if (!accepts(word)) continue
    sum += support
    if (!winner || support > winner.support) winner = { word, support }
  }
  return winner && { ...winner, confidence: winner.support / sum }
}

function passing(pick: Pick | null, passes: (pick: Pick) => boolean): Pick | null {
  return pick && passes(pick) ? pick : null
}
