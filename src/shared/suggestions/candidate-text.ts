import { cutText } from '../cut-text.ts'
import { collapseBlanks, SENTENCE_END } from '../typing/text/characters.ts'
import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'
import type { WritingMode } from '../typing/text/writing-context.ts'

export const MAX_CANDIDATE_CHARS = 160

/** Stand over what a model is told beside the text. No suggestion may repeat one. */
export const PROMPT_HEADINGS = {
  ko: {
    app: '현재 앱',
    opening: '글의 첫머리',
    facts: '글에 나온 사실',
    recent: '조금 전에 쓴 글',
    suffix: '커서 뒤의 글',
    hints: '사용자가 전에 쓴 문장',
    avoid: '이미 제안한 문장',
    begun: '지금 쓰는 글',
  },
  en: {
    app: 'Application',
    opening: 'Beginning of the text',
    facts: 'Facts in the text',
    recent: 'Written a little earlier',
    suffix: 'Text behind the caret',
    hints: 'Sentences the user wrote before',
    avoid: 'Suggested already',
    begun: 'Text being written',
  },
} as const

/** What models put before their answer. */
const INSTRUCTION_ECHO = new RegExp(
  `^(?:suggestion|completion|candidate|output|answer|다음 문장|입력)\\s*[:：]|^\\[?(?:${Object.values(PROMPT_HEADINGS)
    .flatMap((headings) => Object.values(headings))
    .join('|')})\\]`,
  'i',
)
const TEMPLATE_ECHO = /^\{\{[\s\S]*\}\}$/

function isEcho(text: string): boolean {
  return INSTRUCTION_ECHO.test(text) || TEMPLATE_ECHO.test(text)
}

/** On one line and not too long; null when nearly nothing is left. */
export function normalizeSuggestionText(text: string, maxChars = MAX_CANDIDATE_CHARS): string | null {
  let normalized = collapseBlanks(text)
  if (normalized.length > maxChars) {
    const cut = cutText(normalized, maxChars)
    const lastBlank = cut.lastIndexOf(' ')
    normalized = (lastBlank > 0.6 * maxChars ? cut.slice(0, lastBlank) : cut).trim()
  }
  return normalized.length < 2 ? null : normalized
}

export interface ContinuationOptions {
  mode: WritingMode
  /** The user's text that stood on the model's turn. */
  prefill: string
  /** What the user has written already, sentence by sentence. */
  writtenSentences?: readonly string[]
  /** A blank after the last word says that it is complete. */
  wordFinished?: boolean
  allowEmoji?: boolean
  /** The model answered in a turn of its own: in quotes perhaps, or beginning with the last word again. */
  isOwnTurn?: boolean
  maxChars?: number
}

export interface ExtractedContinuation {
  text: string
  /** "attach" goes on with the last word. */
  joint: 'attach' | 'separate'
}

const SPECIAL_TOKEN = /<\|?\/?(?:turn|start_of_turn|end_of_turn|eos|bos|im_start|im_end|channel|message)\|?>/g
/** With these other models end their turn; what follows is no answer. */
const TURN_END = /<\/s>|<\|(?:eot_id|endoftext|end|end_of_text|im_end)\|>|\[\/?INST\]/
const PLACEHOLDER = /\[(?!\d)[^\]\n]{2,40}\]/
const EMPHASIS = /\*\*|__/g
// biome-ignore lint/suspicious/noMisleadingCharacterClass: each of them is removed by itself
const EMOJI = /[\p{Extended_Pictographic}\u{1f3fb}-\u{1f3ff}\u200d\ufe0f]/gu
const LEADING_BULLET = /^[-*•]\s+/
const LEADING_LIST_MARKER = /^(?:[-*•]|\d{1,3}[.)])\s+/
const WRAPPING_QUOTES = /^["'`“„‘]+|["'`“”’]+$/g
const FIRST_SENTENCE_END = new RegExp(`${SENTENCE_END}+["'”’)\\]]*(?=\\s|$)`, 'u')

/**
 * What a model wrote right behind the user's own text. How it begins says how it joins: a blank starts a
 * new word, none goes on with the last one.
 */
export function extractContinuation(raw: string, options: ContinuationOptions): ExtractedContinuation | null {
  const { mode, prefill, writtenSentences = [], wordFinished = false, allowEmoji = false } = options
  const isSentenceOpen = mode === 'complete-sentence'
  let text = (raw.split(TURN_END, 1)[0] ?? '')
    .replace(SPECIAL_TOKEN, '')
    .replace(EMPHASIS, '')
    .replace(/(?!\s)\p{Cc}/gu, '')
  if (isSentenceOpen && /^[ \t]*\n/.test(text)) return null
  if (!isSentenceOpen) text = text.replace(/^\s*\n/, ' ')
  let startsNewWord = /^\s/.test(text)
  if (!allowEmoji) text = text.replace(EMOJI, '')
  if (wordFinished && !startsNewWord && /^[\p{L}\p{N}]/u.test(text)) return null

  text = text.trimStart().split(/\r?\n/, 1)[0] ?? ''
  const isWritingList = LEADING_LIST_MARKER.test((prefill.split('\n').at(-1) ?? '').trimStart())
  // In a sentence, a number may be a day: "am 3. Januar".
  const marker = isSentenceOpen ? LEADING_BULLET : LEADING_LIST_MARKER
  if (!isWritingList && !prefill.endsWith('\n')) text = text.replace(marker, '')
  if (options.isOwnTurn) text = text.replace(WRAPPING_QUOTES, '')
  const flat = text.replace(/\s+/g, ' ')
  const repeated = isSentenceOpen ? repeatedLength(options, flat) : 0
  if (repeated > 0) {
    startsNewWord = flat[repeated] === ' '
    text = flat.slice(repeated).trimStart()
  }
  const end = FIRST_SENTENCE_END.exec(text)
  if (end) text = text.slice(0, end.index + end[0].length)
  // A quote that nothing opened, as models end what they take for a quotation.
  if (/^[^"]*"$/.test(text) && !/"[^"]*$/.test(prefill)) text = text.slice(0, -1)
  if (PLACEHOLDER.test(text) && !prefill.includes('[')) return null
  if (isEcho(text) || /^here(?:['’]s| is| are)\b.*:$/i.test(text)) return null

  // A sentence may lack no more than its last character.
  const result = normalizeSuggestionText(text, options.maxChars) ?? (isSentenceOpen ? text.trim() : '')
  if (!/[\p{L}\p{N}]/u.test(result)) return null
  const key = comparable(result)
  if (key.length >= 6 && writtenSentences.some((sentence) => comparable(sentence) === key)) return null
  const isAttached = isSentenceOpen && !startsNewWord && !wordFinished && !/\s$/.test(prefill)
  // "toSure!": it speaks to the user.
  if (isAttached && /\p{Ll}$/u.test(prefill) && /^\p{Lu}/u.test(result)) return null
  return { text: result, joint: isAttached ? 'attach' : 'separate' }
}

/**
 * How much of what stands before the caret the model writes again: the sentence from its start, or several words; in a
 * turn of its own any.
 */
function repeatedLength({ prefill, wordFinished, isOwnTurn }: ContinuationOptions, text: string): number {
  const before = collapseBlanks(prefill.slice(-REPETITION_READ))
  const starts = Array.from(before.matchAll(WORD_START), ({ index, 1: mark }) => ({
    end: before.slice(index),
    isSentence: mark !== '',
  }))
  const isRepeated = ({ end, isSentence }: (typeof starts)[number]) =>
    (isOwnTurn || (isSentence ? end.length >= 4 : end.includes(' '))) &&
    text.toLowerCase().startsWith(end.toLowerCase()) &&
    !(wordFinished && /^[\p{L}\p{N}]/u.test(text.slice(end.length)))
  return starts.find(isRepeated)?.end.length ?? 0
}

const REPETITION_READ = 400
const WORD_START = new RegExp(`(?<=^|([^\\p{L}\\p{N}]?) )\\S|[${UNSPACED_SCRIPTS}]`, 'gu')

function comparable(text: string): string {
  return text.replace(/[\s.!?。！？…,"'“”‘’]/g, '').toLowerCase()
}

export function containsEmoji(text: string): boolean {
  return /\p{Extended_Pictographic}/u.test(text)
}
