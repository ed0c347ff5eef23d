import { HANGUL_SYLLABLE, LATIN_LETTER } from '../hangul/jamo.ts'
import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import type { WordToken } from '../hangul/words.ts'
import { knownLanguageOf } from '../language/text-language.ts'
import { isWritten, mayReplace } from './correction-guard.ts'
import { detectHangulTypedLatin } from './english-in-korean-mode.ts'
import { detectJamoNoise, isIgnored } from './jamo-noise.ts'
import { detectLatinTypedHangul, readSentenceStart } from './korean-in-english-mode.ts'
import { ENOUGH_EVIDENCE, type LayoutReading } from './layout-reading.ts'
import { findLayoutSlips, isHangul } from './layout-slips.ts'
import { fixImpossibleKorean, fixKnownMisspelling } from './misspellings.ts'
import { isUrlOrPathRun, looksTechnical, regionTokens } from './text-surroundings.ts'
import type { TypoCorrection, TypoSource } from './typo-correction.ts'
import { fixByVocabulary, type Vocabulary } from './vocabulary.ts'
import type { WordKnowledge } from './word-knowledge.ts'

export interface TypoDetectionOptions {
  /** The word at the caret may still be growing, and is left alone without this. */
  includeTrailingToken?: boolean
  ignoredWords?: readonly string[]
  vocabulary?: Vocabulary
  /** Only words typed in the wrong keyboard layout. */
  layoutOnly?: boolean
  terminalMode?: boolean
  /** Where words stand that were typed in the wrong layout until the program corrected them. */
  corrected?: readonly TextRange[]
}

export interface TextRange {
  start: number
  end: number
}

const COUNTED_CHARS = 400
const SENTENCE_START = /(?:^|[.!?…\n\r\u2028\u2029])[^\p{L}\p{N}\n]*$/u
const ACCENTED_LETTER = /[\u00c0-\u024f\u1e00-\u1eff]/
/** Small it is a word of many languages. */
const SMALL_I = /^i(?:['’](?:m|ll|ve|d))?$/
const VIM_EX_COMMANDS =
  'w q wq wqa wa qa x xa e sp vsp vs noh set bd bn bp tabnew tabn tabp tabc cn cp copen cclose'.split(' ')

/** The certain errors in the last words before the caret, from left to right. */
export function detectTypos(
  prefix: string,
  words: WordKnowledge,
  options: TypoDetectionOptions = {},
): TypoCorrection[] {
  return new TypoReader(prefix, words, options).read()
}

/** Whether the text looks wrong enough to take more time over it. */
export function hasSuspiciousTypo(prefix: string, words: WordKnowledge): boolean {
  return regionTokens(prefix).some(
    ({ text, end }) => end < prefix.length && !/\d/.test(text) && !isWritten(text, words),
  )
}

class TypoReader {
  readonly #prefix: string
  readonly #words: WordKnowledge
  readonly #options: TypoDetectionOptions
  readonly #corrections: TypoCorrection[] = []

  constructor(prefix: string, words: WordKnowledge, options: TypoDetectionOptions) {
    this.#prefix = prefix
    this.#words = words
    this.#options = options
  }

  read(): TypoCorrection[] {
    const tokens = regionTokens(this.#prefix)
    const examined = tokens.filter((token) => this.#mayExamine(token))
    const slips = this.#words.knowsKorean ? this.#findLayoutSlips(tokens, examined) : null
    for (const token of examined) {
      const meant = slips?.get(token)
      if (this.#readVimCommand(token)) continue
      if (meant !== undefined && !this.#isHalfWritten(token, meant)) this.#correct(token, meant)
      else if (this.#isAddress(token)) continue
      else if (this.#options.terminalMode) this.#readInsertCommand(token)
      else if (!this.#options.layoutOnly && token.end < this.#prefix.length) this.#readMisspelling(token)
    }
    return this.#corrections
  }

  #mayExamine({ text, start, end }: WordToken): boolean {
    const { includeTrailingToken, ignoredWords } = this.#options
    // Some write an accent as a character of its own, which parts the word.
    if (/^\p{M}/u.test(this.#prefix.slice(end)) || /\p{M}$/u.test(this.#prefix.slice(0, start))) return false
    if (/^\d+$/.test(text) || isIgnored(text, ignoredWords)) return false
    return end < this.#prefix.length || (includeTrailingToken === true && !this.#mayGoOn(text))
  }

  /** Whether any word begins like this. Korean endings are too many to tell. */
  #mayGoOn(text: string): boolean {
    return /^[가-힣]*[ㄱ-ㅎ]?$/.test(text) || this.#words.begins(text)
  }

  /** Until it is finished, no word is repaired or taken apart. */
  #isHalfWritten({ text, end }: WordToken, meant: string): boolean {
    const keys = hangulToLatin(text)
    return end === this.#prefix.length && meant !== keys && meant !== latinToHangul(keys).text
  }

  #isAddress({ start, end }: WordToken): boolean {
    return isUrlOrPathRun(this.#prefix, start, end)
  }

  #findLayoutSlips(tokens: readonly WordToken[], examined: readonly WordToken[]): ReadonlyMap<WordToken, string> {
    const { corrected = [] } = this.#options
    // Neither mode of a Korean keyboard writes them.
    const hasAccents = tokens.some(({ text }) => ACCENTED_LETTER.test(text))
    const mayBeSlip = (token: WordToken) =>
      examined.includes(token) && !this.#isAddress(token) && !(hasAccents && /^[A-Za-z]/.test(token.text))
    const typed = tokens
      .filter(({ text }) => !/^\d+$/.test(text))
      .map((token) => {
        const isHangulMode = isHangul(token.text)
        const isCorrected = corrected.some(({ start, end }) => token.start >= start && token.end <= end)
        return isCorrected
          ? { token, isHangulMode: !isHangulMode, reading: { text: token.text, evidence: ENOUGH_EVIDENCE } }
          : { token, isHangulMode, reading: mayBeSlip(token) ? this.#readInOtherMode(token) : null }
      })
    return findLayoutSlips(typed, this.#words)
  }

  #readInOtherMode({ text, start }: WordToken): LayoutReading | null {
    const readLatin = SENTENCE_START.test(this.#prefix.slice(0, start)) ? readSentenceStart : detectLatinTypedHangul
    return readLatin(text, this.#words) ?? detectHangulTypedLatin(text, this.#words)
  }

  #readVimCommand(token: WordToken): boolean {
    // Elsewhere ":ㅂ" is a face.
    if (!this.#options.terminalMode) return false
    const { text, start, end } = token
    const isCommandLine = /(?:^|\s):$/.test(this.#prefix.slice(Math.max(0, start - 2), start))
    if (!isCommandLine || !/^(?:$|[!\s])/.test(this.#prefix.charAt(end))) return false
    const keys = hangulToLatin(text)
    if (!/^[가-힣\u3131-\u318e]+$/.test(text) || !VIM_EX_COMMANDS.includes(keys)) return false
    this.#correct(token, keys)
    return true
  }

  /** In an editor of the terminal the first letter may have been the command to insert. */
  #readInsertCommand({ text, start, end }: WordToken): void {
    const isCommand =
      /^[iIaAoOsS][A-Za-z]{4,}$/.test(text) && /^[\u3131-\u3163][가-힣]{2,}$/.test(latinToHangul(text).text)
    const meant = isCommand && this.#words.knowsKorean ? detectLatinTypedHangul(text.slice(1), this.#words) : null
    if (meant && meant.evidence >= ENOUGH_EVIDENCE) this.#correct({ start: start + 1, end }, meant.text)
  }

  #readMisspelling(token: WordToken): void {
    const { text } = token
    const { vocabulary } = this.#options
    if (looksTechnical(this.#prefix, token)) return
    const certain = fixImpossibleKorean(text, this.#words) ?? this.#fixInEnglish(token)
    if (certain !== null) {
      this.#correct(token, certain, 'dictionary')
      return
    }
    const candidates: [TypoSource, string | null][] = [
      ['dictionary', HANGUL_SYLLABLE.test(text) || this.#isMaybeEnglish(token) ? fixKnownMisspelling(text) : null],
      ['jamo', detectJamoNoise(text)],
      ['vocabulary', vocabulary && this.#isLanguageKnown(token) ? fixByVocabulary(text, vocabulary) : null],
    ]
    for (const [source, meant] of candidates) {
      if (meant === null) continue
      if (mayReplace(text, meant, this.#words)) this.#correct(token, meant, source)
      return
    }
  }

  /** In an English text it doesn't matter that French has "dont", and German "im". */
  #fixInEnglish({ text, start, end }: WordToken): string | null {
    const before = this.#prefix.slice(0, start)
    const after = this.#prefix.slice(end)
    const isSmallI = SMALL_I.test(text) && /^\s/.test(after)
    const meant = isSmallI ? `I${text.slice(1)}` : fixKnownMisspelling(text)
    // "lets" is as often meant; "wont" hardly ever.
    const isMeant = this.#words.isEnglish(text) && !isSmallI && !/^(?:ca|wo)nt$/i.test(text)
    // Inside a sentence, Im and Ive are people, and so is "Ms. Im".
    const isName = text === 'IM' || (/^I(?:m|ve)$/.test(text) && !/(?:^|\n|\w{3}[.!?])\s*$/.test(before))
    if (meant === null || isMeant || isName || !LATIN_LETTER.test(text)) return null
    // Small, an "i" tells nothing: it is also Italian.
    const others = `${before.slice(-COUNTED_CHARS)} ${after}`.replace(/(?<!\p{L})i(?!\p{L})/gu, '')
    const [previous = 'the'] = /[\p{L}'’]+(?=\P{L}*$)/u.exec(before) ?? []
    return knownLanguageOf(others) === 'en' && this.#words.isEnglish(previous) ? meant : null
  }

  /** Many a slip of English is a word of another language. */
  #isMaybeEnglish({ start }: WordToken): boolean {
    const others = regionTokens(this.#prefix).filter(
      ({ text, start: other }) => other !== start && LATIN_LETTER.test(text) && !fixKnownMisspelling(text),
    )
    const english = others.filter(({ text }) => this.#words.isEnglish(text))
    return others.length === 0 || english.length * 2 > others.length
  }

  /** Where other words are unknown too, this one is rather of a language without a dictionary than a slip. */
  #isLanguageKnown({ start }: WordToken): boolean {
    return regionTokens(this.#prefix).every((other) => other.start === start || isWritten(other.text, this.#words))
  }

  #correct({ start, end }: TextRange, to: string, source: TypoSource = 'layout'): void {
    this.#corrections.push({ start, end, from: this.#prefix.slice(start, end), to, source })
  }
}
