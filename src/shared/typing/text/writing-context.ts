import { decomposeHangul, HANGUL_ANY, HANGUL_SYLLABLE } from '../../hangul/jamo.ts'
import { collapseBlanks, SENTENCE_END } from './characters.ts'

export type WritingMode = 'complete-sentence' | 'next-sentence'
type WritingLanguage = 'ko' | 'en' | 'ja' | 'zh' | 'other'
/** How formally a Korean sentence ends. */
type WritingRegister = 'formal' | 'polite' | 'plain' | 'casual'

/** What the user has written before the caret, sentence by sentence. */
export interface WritingContext {
  /** The finished sentences before the last one. */
  earlierText: string
  lastSentence: string
  /** Still being written; empty at the end of a sentence. */
  currentSentence: string
  mode: WritingMode
  language: WritingLanguage
  register: WritingRegister | null
}

/** A set of suggestions belongs to this much text before the caret. */
export const SUGGESTION_CONTEXT_MAX_CHARS = 400

const CLOSERS = '"\'”’)\\]'
const ENDED = new RegExp(`(?:${SENTENCE_END}[${CLOSERS}]*|\\n)\\s*$`, 'u')
const LAST_END = new RegExp(`${SENTENCE_END}$`, 'u')
const SPLIT = new RegExp(`(?<=${SENTENCE_END})[${CLOSERS}]*\\s+|\\n+`, 'u')
const AFTER_ENDING = /[\s.!?~…"'”’)\]^;:]/
const REGISTER_VOTERS = 4
/** The field may hold a whole book, and this runs at every pause. */
const LONGEST_READ = 20_000

const REGISTER_ENDINGS: readonly [WritingRegister, readonly string[]][] = [
  ['formal', '습니다 습니까 입니다 됩니다 합니다 십시오 시죠 드립니다 겠습니다'.split(' ')],
  ['polite', ['요']],
  ['plain', ['다']],
  ['casual', '어 아 야 지 냐 니 자 게 해 래 네 거든 잖아 군 구나'.split(' ')],
]

export function normalizeRequestPrefix(prefix: string): string {
  return prefix.trimEnd()
}

export function normalizeSessionPrefix(prefix: string): string {
  return prefix.trimEnd().slice(-SUGGESTION_CONTEXT_MAX_CHARS)
}

export function endsSentence(text: string): boolean {
  return LAST_END.test(text.trimEnd().slice(-20))
}

/** The last one stays although it isn't finished. */
export function splitKeepingTail(text: string): string[] {
  return text.split(SPLIT).map(collapseBlanks).filter(Boolean)
}

export function analyzeWritingContext(document: string, contextChars = 300): WritingContext {
  const prefix = document.slice(-LONGEST_READ)
  const normalized = prefix.trimEnd()
  const sentences = splitKeepingTail(normalized)
  // Only the end is looked at: the pattern would search a long document from its start.
  const hasEnded = normalized === '' || ENDED.test(prefix.slice(Math.max(0, normalized.length - 20)))
  const currentSentence = hasEnded ? '' : (sentences.pop() ?? '')
  const register = detectWritingRegister(sentences)
  const lastSentence = sentences.pop() ?? ''
  return {
    earlierText: lastWholeWords(sentences.join(' '), contextChars),
    lastSentence,
    currentSentence,
    mode: currentSentence ? 'complete-sentence' : 'next-sentence',
    language: detectWritingLanguage(normalized.slice(-SUGGESTION_CONTEXT_MAX_CHARS)),
    register,
  }
}

function lastWholeWords(text: string, length: number): string {
  return text.length > length ? text.slice(-length).replace(/^\S*\s/, '') : text
}

export function detectWritingLanguage(text: string): WritingLanguage {
  const count = { hangul: 0, latin: 0, kana: 0, han: 0 }
  for (const character of text) {
    if (HANGUL_ANY.test(character)) count.hangul += 1
    else if (/[A-Za-z]/.test(character)) count.latin += 1
    else if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(character)) count.kana += 1
    else if (/\p{Script=Han}/u.test(character)) count.han += 1
  }
  const total = count.hangul + count.latin + count.kana + count.han
  if (total === 0) return 'other'
  if (count.hangul / total >= 0.3) return 'ko'
  if (count.kana > 0 && (count.kana + count.han) / total >= 0.3) return 'ja'
  if (count.han / total >= 0.3) return 'zh'
  return count.latin / total >= 0.5 ? 'en' : 'other'
}

export function detectSentenceRegister(sentence: string): WritingRegister | null {
  let end = sentence.length
  while (end > 0 && AFTER_ENDING.test(sentence.charAt(end - 1))) end -= 1
  const text = sentence.slice(0, end)
  if (!HANGUL_SYLLABLE.test(text.at(-1) ?? '')) return null
  // Its first consonant closes the syllable before: 갑니다, 바랍니다.
  if (decomposeHangul(text.slice(-3)).join('').endsWith('ㅂㄴㅣㄷㅏ')) return 'formal'
  return REGISTER_ENDINGS.find(([, endings]) => endings.some((ending) => text.endsWith(ending)))?.[0] ?? null
}

/** By the last sentences, of which the newest counts twice. */
function detectWritingRegister(sentences: readonly string[]): WritingRegister | null {
  const votes = sentences
    .slice(-REGISTER_VOTERS)
    .map(detectSentenceRegister)
    .flatMap((register, index, all) => (index === all.length - 1 ? [register, register] : [register]))
  const countOf = (register: WritingRegister) => votes.filter((vote) => vote === register).length
  const [winner] = REGISTER_ENDINGS.map(([register]) => register).sort((a, b) => countOf(b) - countOf(a))
  return winner && countOf(winner) > 0 ? winner : null
}
