import { decomposeHangul, HANGUL_ANY, HANGUL_SYLLABLE, LOOSE_JAMO } from '../hangul/jamo.ts'
import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { editDistance, spellingDistance, tokenizeWords, type WordToken } from '../hangul/words.ts'
import { mayReplace } from './correction-guard.ts'
import { isIgnored, isIntentionalJamoToken } from './jamo-noise.ts'
import { PARTICLE_KEYS } from './particles.ts'
import { looksTechnical, regionTokens } from './text-surroundings.ts'
import type { TypoCorrection } from './typo-correction.ts'
import type { WordKnowledge } from './word-knowledge.ts'

interface ModelTypoPair {
  from: string
  to: string
}

const MOST_HINTS = 6
const HANGUL_ONLY = /^[가-힣\u3131-\u318e]+$/
const LATIN_ONLY = /^[\p{Script=Latin}'\u2019]+$/u

/** How suspicious words read in the other keyboard layout, which a model can't work out by itself. */
export function buildModelTypoHints(sentence: string, words: WordKnowledge): string[] {
  const hints: string[] = []
  for (const word of new Set(tokenizeWords(sentence).map(({ text }) => text))) {
    if (hints.length >= MOST_HINTS) break
    const hint = isIntentionalJamoToken(word) ? null : (describeAsEnglish(word, words) ?? describeAsKorean(word, words))
    if (hint) hints.push(`- "${word}" ${hint}`)
  }
  return hints
}

function describeAsEnglish(word: string, words: WordKnowledge): string | null {
  if (!HANGUL_ONLY.test(word) || words.isKorean(word)) return null
  const [, stem = '', ending = ''] = /^(.*[\u3131-\u318e])([가-힣]+)$/.exec(word) ?? []
  const stemKeys = hangulToLatin(stem)
  if (/^[A-Za-z]{2,}$/.test(stemKeys) && PARTICLE_KEYS.has(hangulToLatin(ending))) {
    return `(영문 자판 키 입력값: "${stemKeys}${ending}")`
  }
  const keys = hangulToLatin(word)
  if (!/^[A-Za-z]{3,}$/.test(keys)) return null
  for (let length = keys.length - 2; length >= 3; length -= 1) {
    const particle = latinToHangul(keys.slice(length))
    if (PARTICLE_KEYS.has(keys.slice(length)) && particle.complete) {
      return `(영문 자판 키 입력값: "${keys}" 또는 "${keys.slice(0, length)}${particle.text}")`
    }
  }
  return `(영문 자판 키 입력값: "${keys}")`
}

function describeAsKorean(word: string, words: WordKnowledge): string | null {
  if (!words.knowsKorean || !/^[A-Za-z]{4,}$/.test(word) || words.isLatin(word)) return null
  const { text } = latinToHangul(word)
  return (text.match(/[가-힣]/g)?.length ?? 0) >= 2 ? `(한글 자판 조합값: "${text}")` : null
}

/** One pair a line, with whatever bullets and quotes the model put around it. */
export function parseModelTypoPairs(answer: string): ModelTypoPair[] {
  return answer.split(/\r?\n/).flatMap((line) => {
    const pair = line.replace(/^[\s\-*\u2022\d.)]+/, '').trim()
    const [, left = '', right = ''] =
      /^["'\u201c\u201d\u2018\u2019`]?(.+?)["'\u201c\u201d\u2018\u2019`]?\s*(?:=>|->|→|⇒)\s*["'\u201c\u201d\u2018\u2019`]?(.+?)["'\u201c\u201d\u2018\u2019`]?$/.exec(
        pair,
      ) ?? []
    const [from, to] = [left.trim(), right.trim()]
    return from && to && from !== to ? [{ from, to }] : []
  })
}

/** Whether the change looks like mending a slip. A model also likes to rewrite. */
export function isPlausibleTypoFix(from: string, to: string): boolean {
  if (from === to || /[\s\d]/.test(from + to) || from.toLowerCase() === to.toLowerCase()) return false
  const [, english = '', ending = ''] = /^([A-Za-z']{2,})([가-힣]*)$/.exec(to) ?? []
  if (HANGUL_ANY.test(from) && english) return isPlausibleEnglish(from, english, ending)
  if (LATIN_ONLY.test(from) && /^[가-힣]{2,}$/.test(to)) {
    const [typed, meant] = [from.toLowerCase(), hangulToLatin(to).toLowerCase()]
    return Math.abs(typed.length - meant.length) <= 2 && editDistance(typed, meant) <= 2
  }
  if (HANGUL_SYLLABLE.test(from) !== HANGUL_SYLLABLE.test(to)) return false
  if (HANGUL_SYLLABLE.test(from)) return isPlausibleKorean(from, to)
  const isLatin = LATIN_ONLY.test(from) && LATIN_ONLY.test(to)
  if (!isLatin || Math.abs(from.length - to.length) > 1 || from.length < 3) return false
  // The Swiss write no ß.
  if (from.replaceAll('ß', 'ss') === to.replaceAll('ß', 'ss')) return false
  return spellingDistance(from, to) <= (from.length >= 6 ? 2 : 1)
}

function isPlausibleEnglish(from: string, english: string, ending: string): boolean {
  const endsAlike = ending !== '' && from.endsWith(ending)
  const stem = endsAlike ? from.slice(0, -ending.length) : from
  if (english.length < 3 || !stem) return false
  const typed = hangulToLatin(stem).replaceAll('\u2019', "'").toLowerCase()
  if (!/^[a-z']+$/.test(typed)) return false
  const meant = (english + (endsAlike ? '' : hangulToLatin(ending))).toLowerCase()
  const distance = editDistance(typed, meant)
  if (!LOOSE_JAMO.test(stem)) return english.length >= 4 && distance === 0
  if (Math.abs(typed.length - meant.length) > 2) return false
  const beginsAlike = (length: number) => typed.slice(0, length) === meant.slice(0, length)
  if (typed.length >= 4 && beginsAlike(3)) return distance <= Math.max(2, Math.ceil(meant.length / 2))
  return distance <= (meant.length >= 7 && beginsAlike(2) ? 3 : 2)
}

function isPlausibleKorean(from: string, to: string): boolean {
  if (LOOSE_JAMO.test(to)) return false
  const jamo = decomposeHangul(from).length
  if (LOOSE_JAMO.test(from)) {
    if (to.length < 2 || Math.abs(jamo - decomposeHangul(to).length) > 2) return false
  } else if (
    Math.abs(from.length - to.length) > 1 ||
    from.length < 2 ||
    (to.length > from.length && from.length <= 3)
  ) {
    return false
  }
  return spellingDistance(from, to) <= Math.min(3, Math.max(1, Math.ceil(jamo / 4)))
}

/** Many a slip could be two short words joined, as "Ver" and "tag". Hardly any that are meant so are close to a whole one. */
const isBrokenWord = (from: string, to: string, words: WordKnowledge) =>
  LATIN_ONLY.test(from) && !words.isWholeLatin(from) && words.isWholeLatin(to)

/** The pairs of a model's answer that are slips of the last words, and safe to mend. */
export function validateModelCorrections(
  prefix: string,
  pairs: readonly ModelTypoPair[],
  words: WordKnowledge,
  { ignoredWords, knownWords }: { ignoredWords?: readonly string[]; knownWords?: ReadonlySet<string> } = {},
): TypoCorrection[] {
  const nearest = regionTokens(prefix).reverse()
  const corrections: TypoCorrection[] = []
  for (const pair of pairs) {
    const found = placePair(nearest, pair)
    if (!found) continue
    const { token, to } = found
    const { text, start, end } = token
    const isLeftAlone =
      isIgnored(text, ignoredWords) ||
      knownWords?.has(text.toLowerCase()) ||
      looksTechnical(prefix, token) ||
      end === prefix.length ||
      corrections.some((earlier) => earlier.start === start)
    if (isLeftAlone || !isPlausibleTypoFix(text, to)) continue
    if (!mayReplace(text, to, words) && !isBrokenWord(text, to, words)) continue
    corrections.push({ start, end, from: text, to, source: 'model' })
  }
  return corrections
}

/** Models quote a word also by its other reading, or only a part of it, and with any apostrophe. */
function placePair(nearest: readonly WordToken[], pair: ModelTypoPair): { token: WordToken; to: string } | null {
  const curved = pair.from.replaceAll("'", '\u2019')
  const isCurved = nearest.some(({ text }) => text.includes(curved))
  const { from, to } = isCurved ? { from: curved, to: pair.to.replaceAll("'", '\u2019') } : pair
  const keys = from.toLowerCase()
  const whole =
    nearest.find(({ text }) => text === from) ??
    nearest.find(({ text }) => HANGUL_ANY.test(text) && hangulToLatin(text).toLowerCase() === keys) ??
    nearest.find(({ text }) => /^[A-Za-z]+$/.test(text) && latinToHangul(text).text === from)
  if (whole) return { token: whole, to }
  if (from.length < 2) return null
  const part = nearest.find(({ text }) => text.startsWith(from)) ?? nearest.find(({ text }) => text.includes(from))
  return part ? { token: part, to: part.text.replace(from, () => to) } : null
}
