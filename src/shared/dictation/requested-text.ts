import { withoutBold } from '../language/markdown-reading.ts'
import { isInOtherLanguage, knownLanguageOf } from '../language/text-language.ts'
import { splitSpokenSentences } from '../speech/sentences.ts'
import { oppositeSentences } from './denials.ts'
import { isRefusal, type ResultKind, withoutModelTalk } from './model-talk.ts'
import { compareUnits, keysOf, lettersOf, unitsOf } from './same-words.ts'
import { unsaidNumbers } from './unsaid-numbers.ts'

export interface Expected {
  result?: ResultKind
  /** One that the answer has to be in, by their English names; any where there is none. */
  languages?: readonly string[]
  /** What a person asked for in their own words: an answer may well repeat that. */
  order?: string
}

interface Request extends Expected {
  source: string
  instruction: string
}

/**
 * The text that was asked for, without what a model says around it. Null where it wrote no such text: it refuses, or
 * says what it was told, or writes another language or other numbers. Whatever may be right is taken.
 */
export function requestedText(request: Request, answer: string): string | null {
  const { source, order = '', languages = [], result } = request
  const plain = withoutModelTalk(source, answer, result, languages)
  const whole = QUOTES.test(order) ? plain : unquoted(source, plain)
  const text = result === 'document' ? withoutForm(request.instruction, whole) : whole
  // Whoever reads a document sees its doubts noted, and judges.
  const isRetold = result !== undefined && result !== 'document'
  const isWrong =
    !text ||
    isEcho(request, whole) ||
    isRefusal(source, isRetold ? (text.split('\n')[0] ?? '').slice(0, 400) : text, order, result) ||
    (languages.length > 0 && text.length >= SHORTEST_KNOWN && isInOtherLanguage(text, languages)) ||
    isInvented(source, text, result) ||
    ((result === 'summary' || result === 'document') && isCopy(source, text)) ||
    (result === 'document' && text.length > LONGEST_WITHOUT_FORM && !HAS_FORM.test(text)) ||
    (isRetold && widthOf(text) > widthOf(source) * 3 + (result === 'rewriting' ? ROOM_FOR_MANNERS : ROOM)) ||
    (result === 'translation' && isOtherwiseLong(source, text)) ||
    (isRetold && doubtsIn(source, text, result).length > 0)
  return isWrong ? null : text
}

/** What a text says and its source doesn't, as far as anyone can tell: numbers, and sentences that say the opposite. */
export function doubtsIn(source: string, text: string, result?: ResultKind): string[] {
  const isTranslation = result === 'translation'
  const mostReckoned = isTranslation ? 0 : result ? 4 : 8
  return [...unsaidNumbers(source, text, mostReckoned), ...oppositeSentences(source, text, isTranslation)]
}

/** The instruction again, from its beginning or a part of it. */
function isEcho({ source, instruction, order = '' }: Request, text: string): boolean {
  const [given, told, quotable, written] = [source, instruction, order, text].map(lettersOf) as [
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

/** A name, or a word that several languages share, says nothing. */
const SHORTEST_KNOWN = 12

/** What is longer is talk about the text, or a story in its place. A formal letter greets and thanks. */
const ROOM = 60
const ROOM_FOR_MANNERS = 210

/** Whether a translation is far too short, lacks a sentence, or has one more. */
function isOtherwiseLong(source: string, text: string): boolean {
  if (widthOf(source) >= SHORTEST_TO_MEASURE && widthOf(text) < widthOf(source) * 0.4) return true
  // Thai ends no sentence with a sign.
  if (/\p{Script=Thai}/u.test(source + text)) return false
  const [before, after] = [source, text].map((each) =>
    each
      // "Im 5. Stock"
      .replace(/(?<=\d)\.(?= )/g, '')
      .split('\n')
      .flatMap(splitSpokenSentences)
      .filter((sentence) => /\p{L}/u.test(sentence))
      .map(widthOf),
  ) as [number[], number[]]
  const [fewer, more] = before.length < after.length ? [before, after] : [after, before]
  if (fewer.length === more.length) return false
  const scale = Math.min(1.1, Math.max(0.9, sum(fewer) / sum(more)))
  const joined = more.map((length) => length * scale)
  return misfit(fewer, joined, false) - misfit(fewer, more, true) > LARGEST_MISFIT
}

const SHORTEST_TO_MEASURE = 50
const LARGEST_MISFIT = 2
const sum = (lengths: readonly number[]) => lengths.reduce((total, length) => total + length, 0)

/**
 * How badly the lengths of sentences fit those of others that stand for them, one or several for each. Some of these may
 * have been left over.
 */
function misfit(fewer: readonly number[], more: readonly number[], mayLeave: boolean): number {
  // By how many of the others are used up.
  let least = [0, ...more.map(() => (mayLeave ? 0 : Number.POSITIVE_INFINITY))]
  for (const length of fewer) {
    const next = least.map(() => Number.POSITIVE_INFINITY)
    for (let end = 1; end <= more.length; end += 1) {
      if (mayLeave) next[end] = next[end - 1] ?? 0
      let joined = 0
      for (let start = end - 1; start >= Math.max(0, end - MOST_JOINED); start -= 1) {
        joined += more[start] ?? 0
        const misfits = (least[start] ?? 0) + (joined - length) ** 2 / (joined + length)
        next[end] = Math.min(next[end] ?? 0, misfits)
      }
    }
    least = next
  }
  return least.at(-1) ?? 0
}

const MOST_JOINED = 4

/** As long as it would be in English words: elsewhere a syllable or a word may take one character. */
function widthOf(text: string): number {
  const count = (script: RegExp) => text.match(script)?.length ?? 0
  return (
    text.length +
    count(/\p{Script=Han}/gu) * 2.5 +
    count(/\p{Script=Hangul}/gu) * 1.3 +
    count(/[\p{Script=Hiragana}\p{Script=Katakana}]/gu) +
    count(/\p{Script=Thai}/gu) * 0.3 +
    count(/\d/g) * 4
  )
}

/** Tiny models write of things that never were. In another language even the right words differ. */
function isInvented(source: string, text: string, result?: ResultKind): boolean {
  const [shortest, leastShared] = result === 'summary' ? [60, 0.15] : [200, 0.1]
  const mayAddMuch = !result || result === 'document'
  if (text.length < shortest || (mayAddMuch && text.length > source.length)) return false
  const language = knownLanguageOf(source)
  if (!language || language !== knownLanguageOf(text)) return false
  return compareUnits(unitsOf(text), keysOf(unitsOf(source))).share <= leastShared
}

/** A document has headings, a list or a table, unless it only says that there is nothing to write. */
const HAS_FORM = /^\s*(?:#|[-*•|]|\d+\.\s)|[:：]\**$/m
const LONGEST_WITHOUT_FORM = 200

/** Without the lines of a form that a model left as they were: "(three to five lines)", "- (decision) [MM:SS]". */
function withoutForm(instruction: string, text: string): string {
  const form = new Set(instruction.split('\n').filter((line) => /\(|MM:SS/.test(line)))
  return text
    .split('\n')
    .filter((line) => !form.has(line.trimEnd()))
    .join('\n')
    .trim()
}

/** A weak model may send a transcript back as its minutes. In a few sentences there is little to leave out. */
function isCopy(source: string, text: string): boolean {
  const [said, written] = [source, text].map((each) => each.replace(/\[[^\]\n]*\]/g, '')) as [string, string]
  const sentences = splitSpokenSentences(said)
    .map(lettersOf)
    .filter((letters) => letters.length >= LETTERS_OF_ECHO)
  const letters = lettersOf(written)
  return (
    sentences.length >= FEW_SENTENCES &&
    letters.length < lettersOf(said).length * 1.2 &&
    sentences.filter((sentence) => letters.includes(sentence)).length > sentences.length * 0.8
  )
}

const FEW_SENTENCES = 8

const QUOTED =
  /^(?:"([^"]+)"(?:\s[^"]{0,40})?|“([^”]+)”|'([^\n]+)'|‘([^’]+)’|「([^」]+)」|«([^»]+)»|„([^“”]+)[“”]|```\w*\n([\s\S]+?)\n?```)$/

/** Whoever orders quotes gets them. */
const QUOTES = /quot|anführ|guillemet|comillas|aspas|кавыч|따옴표|引用符|引[号號]|括弧|อัญประกาศ|ngoặc kép/i

/** Without the quotes that were put around all of it. */
export function unquoted(said: string, text: string): string {
  if (/^["“„«「『‘]/.test(said.trim()) && !QUOTED.test(said.trim())) return text.trim()
  // One quote alone belongs to something that was cut off or taken off.
  const trimmed = /^[^"]*"[^"]*$/.test(text) && !said.includes('"') ? text.replace('"', '').trim() : text.trim()
  const inner = QUOTED.exec(trimmed)?.slice(1).find(Boolean)
  return inner && !QUOTED.test(said.trim()) ? inner.trim() : trimmed
}

/** Fields show no bold type. */
export function withoutNewBold(source: string, answer: string): string {
  return source.includes('**') ? answer : withoutBold(answer)
}
