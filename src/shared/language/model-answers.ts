import { type Instruction, instructionFor } from './answer-language.ts'
import { withoutBold } from './markdown-reading.ts'
import { isInOtherLanguage } from './text-language.ts'

/* What is taken of a model's answer. Nothing here judges what a text says, so that nothing depends on its language. */

/**
 * Many models talk around what they were asked for. Answers in JSON would have no room for that, but end at the first
 * quotation mark that a model forgets to escape.
 */
const IN_TAGS: Instruction = {
  ko: '쓴 글은 <new_text>와 </new_text> 사이에 넣으세요. 할 수 없는 일이면 그 사이를 비워 두세요.',
  en: "Put what you write between <new_text> and </new_text>. If you can't do it, leave that empty.",
}

export function askedInTags(instruction: string): string {
  return `${instruction}\n\n${instructionFor(instruction, IN_TAGS)}`
}

/** Of a speaker's words in what a model made of them. */
const LEAST_OWN = 0.45

/**
 * A dictated text as a model wrote it better, or null where it isn't the speaker's own any more: an answer to it, a
 * translation, half of it.
 */
export function acceptPolished(said: string, answer: string): string | null {
  const text = unquoted(said, withoutLeadIn(said, textIn(said, withoutNewBold(said, answer))))
  const isOwn =
    /[\p{L}\p{N}]/u.test(text) &&
    shareKnown(text, said) >= LEAST_OWN &&
    isAsLong(said, text) &&
    !hasOtherNumbers(said, text) &&
    (IS_QUESTION.test(text) || !IS_QUESTION.test(said))
  return isOwn ? text : null
}

interface Request {
  instruction?: string
  message: string
  /** What the answer is made of, where the message also says what to do with it. */
  ownWords?: string
  /** The English name of a language, where nothing but a translation was asked for. */
  translatedInto?: string
}

/** The text that was asked for, or null where the answer surely isn't one. */
export function acceptAnswer(
  { instruction = '', message, ownWords = message, translatedInto }: Request,
  answer: string,
): string | null {
  const text = unquoted(ownWords, textIn(message, answer))
  const told = lettersOf(instruction)
  const isEcho =
    (told.length >= SHORTEST_ECHO && lettersOf(answer).includes(told)) ||
    (message !== ownWords && text.length >= SHORTEST_ECHO && isSameWording(text, message))
  const isMeant = translatedInto === undefined || isTranslation(ownWords, text, translatedInto)
  return text && !isEcho && isMeant ? text : null
}

/** Of a command as short as "Shout: hello" the answer may be the same. */
const SHORTEST_ECHO = 20

function isTranslation(source: string, text: string, language: string): boolean {
  const isTelling = text.length >= SHORTEST_TELLING
  return isAsLong(source, text) && !(isTelling && isInOtherLanguage(text, language))
}

/** A name, or a greeting that people know everywhere, says nothing of its language. */
const SHORTEST_TELLING = 12

export function isSameWording(one: string, other: string): boolean {
  return lettersOf(one) === lettersOf(other)
}

/** Fields show no bold type. */
export function withoutNewBold(source: string, answer: string): string {
  return source.includes('**') ? answer : withoutBold(answer)
}

const FENCED = /^```\w*\n([\s\S]*?)\n?```$/
const QUOTED = /^["“„«「『'‘]([^"“”„«»「」『』]+)["”“»」』'’]$/

/** Between the first tag and the last, or all of it where there is none. Code of the source's own stays marked as such. */
function textIn(source: string, answer: string): string {
  const behind = answer.replace(/^.*?<new_text>/s, '')
  const between = behind.replace(/^(.*)<\/new_text>.*$/s, '$1').replace(/<\/?new_text>/g, '')
  return source.includes('```') ? between.trim() : between.trim().replace(FENCED, '$1')
}

function unquoted(source: string, text: string): string {
  return QUOTED.test(source.trim()) ? text : text.replace(QUOTED, '$1').trim()
}

/**
 * "Sure, here is the corrected text: …", in any language: nothing of it was said. What stands in the place of the
 * speaker's own greeting or label stays.
 */
function withoutLeadIn(said: string, answer: string): string {
  const [leadIn = ''] = /^[^\n]+?(?::\s+|：\s*|\n\s*\n)/.exec(answer) ?? []
  const text = answer.slice(leadIn.length)
  const letters = lettersOf(said)
  const saidBefore = letters.slice(0, Math.max(0, letters.indexOf(lettersOf(text).slice(0, 4))))
  const isSaid = shareKnown(leadIn, said) >= LEAST_OWN || sizeOf(leadIn) < 2 * sizeOf(saidBefore)
  return isSaid ? answer : text
}

function lettersOf(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '')
}

/** Four letters in a row, or two of a script that has no small ones: a syllable or a word's part each. */
const PIECES = /(?=(\p{Lo}{2}|[^\p{Lo}]{4}))/gu

/** How much of a text another one has as well. Numbers may be written in words or digits. */
function shareKnown(text: string, other: string): number {
  const [pieces, known] = [text, other].map((of) =>
    Array.from(lettersOf(of).replace(/\P{L}/gu, '').matchAll(PIECES), ([, piece]) => piece),
  ) as [string[], string[]]
  const all = new Set(known)
  return pieces.length === 0 ? 1 : pieces.filter((piece) => all.has(piece)).length / pieces.length
}

/** Wide enough for any two languages, and for a few words that are left out or added. */
function isAsLong(source: string, text: string): boolean {
  const [before, after] = [source, text].map(sizeOf) as [number, number]
  return after >= before / 2 - 10 && after <= before * 2 + 30
}

/** In letters. A digit or a Chinese character says as much as several, a Korean syllable has two or three. */
function sizeOf(text: string): number {
  const letters = text.normalize('NFKD').replace(/[^\p{L}\p{N}]/gu, '')
  return letters.replace(/\p{Script=Han}|\d/gu, 'four').length
}

const IS_QUESTION = /[?？؟]/

/** Whether digits became others, such as 35 for 25. Those of words are new, and what was taken back is gone. */
function hasOtherNumbers(said: string, text: string): boolean {
  const lost = numbersOf(said, text)
  return numbersOf(text, said).some((number) => lost.some((other) => other.length === number.length))
}

/** Those that another text doesn't have. */
function numbersOf(text: string, other: string): string[] {
  const digits = other.replace(/\D/g, '')
  return (text.match(/\d+/g) ?? []).filter((number) => !digits.includes(number))
}
