import { knownLanguageOf, languageName, surelyKnownLanguageOf } from '../language/text-language.ts'
import { isRefusal, withoutModelTalk } from './model-talk.ts'
import { compareUnits, keysOf, lettersOf, unitsOf } from './same-words.ts'
import { isForeignNumberWord, numbersIn, numbersMissing } from './spoken-numbers.ts'

interface Request {
  source: string
  instruction: string
  /** What it says beside what to do: an answer may well repeat that. */
  toQuote?: string
  /** That the answer has to be in, by its English name. */
  language?: string
  /** Minutes in the language of the meeting serve whoever was there. */
  isDocument?: boolean
  /** The answer says what the source says, no more and no less. */
  isEqual?: boolean
}

/**
 * The text that was asked for, without what a model says around it. Null where it wrote no such text: it refuses, or
 * says what it was told, or writes another language or other numbers. Whatever may be right is taken.
 */
export function requestedText(request: Request, answer: string): string | null {
  const { source, toQuote = '', language, isDocument, isEqual } = request
  const plain = withoutModelTalk(source, answer, isEqual ? language : undefined)
  const text = QUOTES.test(toQuote) ? plain : unquoted(source, plain)
  const isWrong =
    !text ||
    isEcho(request, text) ||
    isRefusal(source, text, toQuote) ||
    (language && isInOther(language, isDocument ? source : '', text)) ||
    isInvented(source, text) ||
    (isEqual && (hasOtherNumbers(source, text) || isOutOfProportion(source, text)))
  return isWrong ? null : text
}

/** The instruction again, from its beginning or a part of it. */
function isEcho({ source, instruction, toQuote = '' }: Request, text: string): boolean {
  const [given, told, quotable, written] = [source, instruction, toQuote, text].map(lettersOf) as [
    string,
    string,
    string,
    string,
  ]
  if (written.length < LETTERS_OF_ECHO || given.includes(written)) return false
  const opening = told.slice(0, LETTERS_OF_ECHO)
  const beginsLikeIt = opening.length === LETTERS_OF_ECHO && written.startsWith(opening) && !given.startsWith(opening)
  return beginsLikeIt || (told.includes(written) && !quotable.includes(written))
}

const LETTERS_OF_ECHO = 16

function isInOther(language: string, source: string, text: string): boolean {
  const known = text.length < SHORTEST_KNOWN ? undefined : surelyKnownLanguageOf(text)
  const [wanted = ''] = language.split(' ')
  if (!known || !TOLD_APART.has(wanted) || known === knownLanguageOf(source)) return false
  return !languageName(known).startsWith(wanted)
}

/** A name, or a word that several languages share, says nothing. */
const SHORTEST_KNOWN = 12
const TOLD_APART = new Set(
  'English Korean Japanese Chinese Spanish French German Portuguese Vietnamese Russian Thai Italian'.split(' '),
)

/** Talk about the text, a story in its place, or a part of its translation. A summary is as short as it likes. */
function isOutOfProportion(source: string, text: string): boolean {
  const [before, after] = [source, text].map(widthOf) as [number, number]
  return after > before * 3 + 60 || (after < before / 4 - 20 && knownLanguageOf(source) !== knownLanguageOf(text))
}

/** A syllable or a word takes one character in some scripts. */
function widthOf(text: string): number {
  return text
    .replace(/\p{Script=Han}/gu, '---')
    .replace(/[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}]/gu, '--').length
}

/** Tiny models write of meetings that never were. In another language even the right words differ. */
function isInvented(source: string, text: string): boolean {
  if (text.length < SHORTEST_INVENTION || text.length > source.length) return false
  if (knownLanguageOf(source) !== knownLanguageOf(text)) return false
  return compareUnits(unitsOf(text), keysOf(unitsOf(source))).share <= LEAST_SHARED
}

const SHORTEST_INVENTION = 200
const LEAST_SHARED = 0.1

/** A number went and another came: 35 chairs for 25. In two languages only those in digits are looked at. */
function hasOtherNumbers(source: string, text: string): boolean {
  const language = knownLanguageOf(source)
  if (language && language === knownLanguageOf(text) && unsaidNumbers(source, text).length > 0) return true
  const [before, after] = [source, text].map(digitsOf) as [string[], string[]]
  const isIn = (numbers: string[]) => (one: string) =>
    numbers.some((other) => other.includes(one) || one.includes(other) || isSameTime(Number(one), Number(other)))
  return !before.every(isIn(after)) && !after.every(isIn(before))
}

/** "3.5 million" is "350만". */
function digitsOf(text: string): string[] {
  return (text.match(/\d[\d.,]*\d/g) ?? []).map((number) => number.replace(/[.,]|0+$/g, ''))
}

/** Those of a text that its source doesn't have, in digits or words. One digit counts something as often as not. */
export function unsaidNumbers(source: string, text: string): string[] {
  const words = source.toLowerCase().match(/\p{L}+/gu) ?? []
  // Their values aren't known here.
  if (words.some(isForeignNumberWord)) return []
  const numbers = numbersMissing(numbersIn(text.replace(/\[\d+:\d\d\]/g, '')), numbersIn(source)).map(
    ({ readings }) => readings[0] ?? '',
  )
  return [...new Set(numbers)].filter((number) => number.length > 1)
}

/** 15 and 3 pm, and years as Thailand counts them. */
function isSameTime(one: number, other: number): boolean {
  const distance = Math.abs(one - other)
  return (distance === 12 && Math.max(one, other) < 25) || (distance === 543 && Math.max(one, other) < 2700)
}

const QUOTED =
  /^(?:"([^"]+)"(?:\s[^"]{0,40})?|“([^”]+)”|'([^\n]+)'|‘([^’]+)’|「([^」]+)」|«([^»]+)»|„([^“”]+)[“”]|```\w*\n([\s\S]+?)\n?```)$/

/** Whoever orders quotes gets them. */
const QUOTES = /quot|anführ|guillemet|comillas|aspas|кавыч|따옴표|引用符|引[号號]|括弧|อัญประกาศ|ngoặc kép/i

/** Without the quotes that were put around all of it. */
export function unquoted(said: string, text: string): string {
  // One quote alone belongs to something that was cut off or taken off.
  const trimmed = /^[^"]*"[^"]*$/.test(text) && !said.includes('"') ? text.replace('"', '').trim() : text.trim()
  const inner = QUOTED.exec(trimmed)?.slice(1).find(Boolean)
  return inner && !QUOTED.test(said.trim()) ? inner.trim() : trimmed
}
