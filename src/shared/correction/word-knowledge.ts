import { composeSyllable, splitSyllable } from '../hangul/jamo.ts'
import { isCommonEnglishWord } from './english-lexicon.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import type { SpellingDictionary } from './spelling-dictionary.ts'

/** What dictionaries say about words. They have the last word over every correction. */
export interface WordKnowledge {
  /** Only people who write Korean type in the wrong one of its two keyboard modes. */
  knowsKorean: boolean
  isKorean(word: string): boolean
  /** Not only because it can be taken apart into Korean words, as many a foreign word can. */
  isWholeKorean(word: string): boolean
  isEnglish(word: string): boolean
  /** In any language that is written with these letters. */
  isLatin(word: string): boolean
  /** Not only because it can be put together from short words of any of them. */
  isWholeLatin(word: string): boolean
  /** Whether a word written with Latin letters may still go on after these. */
  begins(letters: string): boolean
}

interface Dictionaries {
  english: SpellingDictionary
  /** Only for people who write Korean. */
  korean?: SpellingDictionary
  others: readonly SpellingDictionary[]
}

const MOST_REMEMBERED = 5000
const SHORTEST_KOREAN_PART = 2
const SHORTEST_LATIN_PART = 3
/** 부장님, 부서별, 하나씩: they follow any noun, and the dictionary lists them after a few only. */
const KOREAN_SUFFIX = /(?<=..)[님별용측팀씩쯤]$/
/** Of "l'ecole", which else were made of "l'e" and "cole". */
const ELIDED = /^\p{L}+['\u2019](?=\p{L}{3})/u
/** The words of a name such as "QuickMask". */
const CAPITALISED_PARTS = /\p{Lu}+(?![\p{Ll}'])|\p{Lu}?[\p{Ll}'\u2019]+/gu

export function createWordKnowledge({ english, korean, others }: Dictionaries): WordKnowledge {
  const isInKorean = (word: string) =>
    /^[가-힣]+$/.test(word) && (korean?.has(word) || korean?.has(word.replace(KOREAN_SUFFIX, ''))) === true
  const isEnglish = remembering(
    (word) => isCommonEnglishWord(word) || COMMON_TECH_ACRONYMS.has(word.toLowerCase()) || english.has(word),
  )
  const isInLatin = remembering((word) => isEnglish(word) || others.some((dictionary) => dictionary.has(word)))
  const begins = (letters: string) => [english, ...others].some((dictionary) => dictionary.begins(letters))
  const isLatin = remembering(
    (word) => isInLatin(word) || isCompound(word.replace(ELIDED, ''), SHORTEST_LATIN_PART, isInLatin),
  )
  return {
    knowsKorean: korean !== undefined,
    isWholeKorean: isInKorean,
    isKorean: remembering((word) => {
      const plain = withoutChattyEnd(word)
      return isInKorean(word) || [word, plain].some((each) => isInKorean(each) || isJoined(each, isInKorean))
    }),
    isEnglish,
    isWholeLatin: isInLatin,
    isLatin(word) {
      const parts = word.match(CAPITALISED_PARTS) ?? []
      // In "dP" and "rkTek" Shift was held for a Korean letter.
      const isPart = (part: string) => (part.length < SHORTEST_LATIN_PART ? isCommonEnglishWord(part) : isLatin(part))
      return parts.length > 1 ? parts.every((part) => part.length > 1 && isPart(part)) : isLatin(word)
    },
    begins: (letters) => begins(letters) || isCompound(letters, SHORTEST_LATIN_PART, isInLatin, begins),
  }
}

/** 감사합니당, 알겠어용 and 했어욤 as they are said otherwise. */
function withoutChattyEnd(word: string): string {
  const [initial, vowel, final] = splitSyllable(word.slice(-1)) ?? []
  return initial && vowel && (final === 'ㅇ' || final === 'ㅁ') && word.length > 2
    ? word.slice(0, -1) + composeSyllable(initial, vowel, '')
    : word
}

/** 가는중, 할수있어 and 죽을거같아: hardly anybody who chats parts them, nor nouns from what makes verbs of them. */
function isJoined(word: string, isPart: (part: string) => boolean): boolean {
  if (isCompound(word, SHORTEST_KOREAN_PART, isPart)) return true
  for (const { index } of word.matchAll(/[거것듯수중때뿐인임되된될됨됐하한할함했]/g)) {
    const [before, after] = [word.slice(0, index), word.slice(index)]
    if (index < SHORTEST_KOREAN_PART || !isPart(before)) continue
    if (isPart(after) || (after.length > 1 && isPart(after.slice(0, 1)) && isPart(after.slice(1)))) return true
  }
  return false
}

/** 방향키, Vorlage, framework: many languages join words as they like. */
function isCompound(
  word: string,
  shortest: number,
  isPart: (part: string) => boolean,
  isEnd: (part: string) => boolean = isPart,
): boolean {
  for (let length = shortest; length <= word.length - shortest; length += 1) {
    if (isPart(word.slice(0, length)) && isEnd(word.slice(length))) return true
  }
  return false
}

/** The words before the caret are looked up again at every pause. */
function remembering(look: (word: string) => boolean): (word: string) => boolean {
  const known = new Map<string, boolean>()
  return (word) => {
    const remembered = known.get(word)
    if (remembered !== undefined) return remembered
    if (known.size >= MOST_REMEMBERED) known.clear()
    const answer = look(word)
    known.set(word, answer)
    return answer
  }
}
