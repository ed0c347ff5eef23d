import { HANGUL_SYLLABLE } from '../hangul/jamo.ts'
import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { type ScriptCounts, scriptCounts, type WordToken } from '../hangul/words.ts'
import { detectHangulTypedLatin } from './english-in-korean-mode.ts'
import { isCommonEnglishWord, type Vocabulary } from './english-lexicon.ts'
import { resolveTokenAsEnglishPreview } from './english-preview.ts'
import { isIgnored, regionTokens } from './jamo-noise.ts'
import { detectLatinTypedHangul } from './korean-in-english-mode.ts'
import { fixKnownMisspelling } from './misspellings.ts'
import { isUrlOrPathRun, looksTechnical } from './text-surroundings.ts'
import type { TypoCorrection, TypoSource } from './typo-correction.ts'
import { fixByVocabulary } from './vocabulary.ts'

export interface TypoDetectionOptions {
  /** The word at the caret may still be growing, and is left alone without this. */
  includeTrailingToken?: boolean
  ignoredWords?: readonly string[]
  vocabulary?: Vocabulary
  /** Only words typed in the wrong keyboard layout. */
  layoutOnly?: boolean
  terminalMode?: boolean
}

const COUNTED_CHARS = 400
const NOTHING_AROUND: ScriptCounts = { hangul: 0, latin: 0 }
const LATIN_WORD = /^[A-Za-z']+$/
export const WORD_BOUNDARY_AFTER_RE = /^[ \t.,!?;:~\u2026\uff1f\uff01\u3002]/
const VIM_EX_COMMANDS =
  'w q wq wqa wa qa x xa e sp vsp vs noh set bd bn bp tabnew tabn tabp tabc cn cp copen cclose'.split(' ')
const REFLEXIVES = ['myself', 'yourself', 'himself', 'herself', 'ourselves', 'themselves', 'yourselves']

/** The certain errors in the last words before the caret, from left to right. */
export function detectTypos(prefix: string, options: TypoDetectionOptions = {}): TypoCorrection[] {
  return new TypoReader(prefix, options).read()
}

/** Reads word after word: what one turned out to be decides how the next is read. */
class TypoReader {
  readonly #prefix: string
  readonly #options: TypoDetectionOptions
  readonly #tokens: readonly WordToken[]
  readonly #corrections: TypoCorrection[] = []
  /** Of the text around, as it reads with the corrections so far. */
  readonly #counts: ScriptCounts
  readonly #koreanAhead = new Map<number, boolean>()
  #afterKoreanWord = false
  #afterEnglishWord = false

  constructor(prefix: string, options: TypoDetectionOptions) {
    this.#prefix = prefix
    this.#options = options
    this.#tokens = regionTokens(prefix)
    this.#counts = scriptCounts(prefix.slice(-COUNTED_CHARS))
  }

  read(): TypoCorrection[] {
    for (const [index, token] of this.#tokens.entries()) this.#readToken(token, index)
    return this.#corrections
  }

  #readToken(token: WordToken, index: number): void {
    const { text, start, end } = token
    const { includeTrailingToken, ignoredWords, layoutOnly, terminalMode } = this.#options
    if (end === this.#prefix.length && !includeTrailingToken) return
    if (isIgnored(text, ignoredWords)) {
      this.#passWord(HANGUL_SYLLABLE.test(text), /^[A-Za-z]+$/.test(text))
      return
    }
    if (this.#readVimCommand(token)) return
    if (isUrlOrPathRun(this.#prefix, start, end)) {
      this.#passWord(false, false)
      return
    }
    if (/^\d+$/.test(text)) return

    const context = this.#countsAround(text)
    if (this.#readLayoutSlip(token, index, context)) return
    this.#passWord(HANGUL_SYLLABLE.test(text), LATIN_WORD.test(text))
    if (!terminalMode && (this.#readStrayBracket(token) || this.#readSplitReflexive(token, index))) return
    if (layoutOnly || looksTechnical(this.#prefix, token) || (text === 'i' && context.latin <= context.hangul)) return
    this.#readMisspelling(token)
  }

  #readVimCommand({ text, start, end }: WordToken): boolean {
    const isCommandLine = /(?:^|\s):$/.test(this.#prefix.slice(Math.max(0, start - 2), start))
    if (!isCommandLine || !/^(?:$|[!\s])/.test(this.#prefix.charAt(end))) return false
    if (!/^[가-힣\u3131-\u318e]+$/.test(text)) return false
    const keys = hangulToLatin(text)
    if (!VIM_EX_COMMANDS.includes(keys)) return false
    this.#correct(start, end, keys)
    this.#replaceCounts(text, keys)
    this.#passWord(false, true)
    return true
  }

  #readLayoutSlip(token: WordToken, index: number, context: ScriptCounts): boolean {
    const { text, start, end } = token
    const { vocabulary, terminalMode } = this.#options
    const before = this.#prefix.slice(0, start)
    const after = this.#prefix.charAt(end)
    const allowSingleSyllable = before.endsWith('/') || after === '/' || /(?:[A-Z]\.){2,}$/.test(before.slice(-4))
    const nextEnglishWord = this.#nextEnglishWord(index)
    const beginsWithArticle = index === 0 && text === 'ㅁ' && nextEnglishWord !== null
    const fromLatin = {
      afterKoreanWord: this.#afterKoreanWord,
      // In a terminal it removes a file that has a Korean name.
      beforeKoreanWord: !(terminalMode && text === 'rm') && this.#isBeforeKoreanWord(index),
      allowSingleSyllable,
      vocabulary,
    }
    const meant =
      detectLatinTypedHangul(text, context, fromLatin) ??
      detectHangulTypedLatin(text, context, {
        afterKoreanWord: this.#afterKoreanWord,
        afterEnglishWord: this.#afterEnglishWord || beginsWithArticle,
        previousWord: this.#previousWord(index),
        nextEnglishWord,
        hasWordBoundaryAfter: WORD_BOUNDARY_AFTER_RE.test(after),
        vocabulary,
      })
    if (meant !== null) {
      this.#correct(start, end, meant)
      const { hangul, latin } = scriptCounts(meant)
      this.#replaceCounts(text, meant)
      this.#passWord(hangul > 0, hangul === 0 && latin > 0)
      return true
    }
    if (!terminalMode || !isAfterInsertCommand(text)) return false
    const rest = text.slice(1)
    const korean = detectLatinTypedHangul(rest, context, fromLatin)
    if (korean === null) return false
    this.#correct(start + 1, end, korean)
    this.#replaceCounts(rest, korean)
    this.#passWord(true, false)
    return true
  }

  /** "hello[" before a blank, where no bracket closes: a slip beside the Enter key. */
  #readStrayBracket({ text, start, end }: WordToken): boolean {
    const isBracket = /^\[\s/.test(this.#prefix.slice(end, end + 2)) && !this.#prefix.includes(']', end)
    const isWord = /^[A-Za-z]{3,}$/.test(text) && isCommonEnglishWord(text)
    if (!isBracket || !isWord || (start > 0 && !/\s/.test(this.#prefix.charAt(start - 1)))) return false
    this.#correct(start, end + 1, text)
    return true
  }

  #readSplitReflexive({ text, start, end }: WordToken, index: number): boolean {
    const previous = this.#tokens[index - 1]
    if (!previous || !/^sel(?:f|ves)$/i.test(text)) return false
    const isFinished = WORD_BOUNDARY_AFTER_RE.test(this.#prefix.charAt(end)) || !this.#options.layoutOnly
    const isApart = previous.end === start - 1 && this.#prefix.charAt(previous.end) === ' '
    const isFree = this.#corrections.every((correction) => correction.end <= previous.start)
    const joined = previous.text + text
    if (!isFinished || !isApart || !isFree || !REFLEXIVES.includes(joined.toLowerCase())) return false
    this.#correct(previous.start, end, joined)
    return true
  }

  #readMisspelling({ text, start, end }: WordToken): void {
    const { vocabulary } = this.#options
    const known = fixKnownMisspelling(text)
    if (known !== null) {
      this.#correct(start, end, known, 'dictionary')
      return
    }
    const own = vocabulary && text === text.toLowerCase() ? fixByVocabulary(text, vocabulary) : null
    if (own !== null) this.#correct(start, end, own, 'vocabulary')
  }

  /** Whether the next word was typed in English mode too, and shows by itself or by those after it that it is Korean. */
  #isBeforeKoreanWord(index: number): boolean {
    const known = this.#koreanAhead.get(index)
    if (known !== undefined) return known
    const next = this.#tokens[index + 1]
    const mayBeKorean =
      next !== undefined && /^[A-Za-z]+$/.test(next.text) && !isUrlOrPathRun(this.#prefix, next.start, next.end)
    const meant = mayBeKorean
      ? detectLatinTypedHangul(next.text, NOTHING_AROUND, { beforeKoreanWord: this.#isBeforeKoreanWord(index + 1) })
      : null
    const isKorean = meant !== null && /^[가-힣]+$/.test(meant)
    this.#koreanAhead.set(index, isKorean)
    return isKorean
  }

  #previousWord(index: number): string | undefined {
    const previous = this.#tokens[index - 1]
    const correction = this.#corrections.at(-1)
    return correction && correction.start === previous?.start ? correction.to : previous?.text
  }

  #nextEnglishWord(index: number): string | null {
    const nextIndex = this.#tokens.findIndex(({ text }, other) => other > index && !/^\d+$/.test(text))
    const next = this.#tokens[nextIndex]?.text
    // Someone who wrote this one in English mode meant the Korean before it: 새 IT.
    if (!next || (!this.#afterEnglishWord && LATIN_WORD.test(next))) return null
    if (next === 'ㅑ') return 'i'
    // These are Korean as well, unless English follows.
    if (/^[ㅁ새애무양]$/.test(next) && this.#nextEnglishWord(nextIndex) === null) return null
    return next === 'ㅁ' ? 'a' : resolveTokenAsEnglishPreview(next)
  }

  #countsAround(text: string): ScriptCounts {
    const own = scriptCounts(text)
    return {
      hangul: Math.max(0, this.#counts.hangul - own.hangul),
      latin: Math.max(0, this.#counts.latin - own.latin),
    }
  }

  /** What the text gains counts as the answer's main script alone. */
  #replaceCounts(from: string, to: string): void {
    const [lost, gained] = [scriptCounts(from), scriptCounts(to)]
    if (gained.hangul > 0) {
      this.#counts.hangul += gained.hangul
      this.#counts.latin -= lost.latin
    } else {
      this.#counts.latin += gained.latin
      this.#counts.hangul -= lost.hangul
    }
  }

  #passWord(isKorean: boolean, isEnglish: boolean): void {
    this.#afterKoreanWord = isKorean
    this.#afterEnglishWord = isEnglish
  }

  #correct(start: number, end: number, to: string, source: TypoSource = 'layout'): void {
    this.#corrections.push({ start, end, from: this.#prefix.slice(start, end), to, source })
  }
}

/** In an editor of the terminal the first letter may have been the command to insert. */
function isAfterInsertCommand(text: string): boolean {
  return /^[iIaAoOsS][A-Za-z]{4,}$/.test(text) && /^[\u3131-\u3163][가-힣]{2,}$/.test(latinToHangul(text).text)
}
