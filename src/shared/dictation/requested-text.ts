import { knownLanguageOf, languageName } from '../language/text-language.ts'
import { compareUnits, keysOf, lettersOf, unitsOf } from './same-words.ts'
import { isForeignNumberWord, numbersIn, numbersMissing } from './spoken-numbers.ts'

interface Request {
  source: string
  instruction: string
  /** What it says beside what to do: an answer may well repeat that. */
  toQuote?: string
  /** That the answer has to be in, by its English name. */
  language?: string
  /** The answer says what the source says, no more and no less. */
  isEqual?: boolean
}

/**
 * The text that was asked for, without what a model says around it. Null where it wrote no such text: it refuses, or
 * says what it was told, or writes another language or other numbers. Whatever may be right is taken.
 */
export function requestedText(request: Request, answer: string): string | null {
  const { source, instruction, language, isEqual } = request
  const told = `${source}\n${instruction}`
  const text = withoutFrame(source, answer)
  const isWrong =
    !text ||
    isEcho(request, text) ||
    // Some instructions say what to answer where there is nothing to do.
    isRefusal(told, text) ||
    (language && isInOther(language, isEqual ? '' : source, text)) ||
    isInvented(source, text) ||
    (isEqual && (hasOtherNumbers(source, text) || isChatter(source, text)))
  return isWrong ? null : text
}

/** Only what is known to be said around a text goes: any other paragraph may belong to it. */
function withoutFrame(source: string, answer: string): string {
  const text = LEAD_IN.test(source.trim()) ? answer.trim() : answer.trim().replace(LEAD_IN, '')
  const [comment = ''] = COMMENT.exec(text) ?? []
  return unquoted(
    source,
    comment && !COMMENT.test(`\n\n${source.split(/\n\s*\n/).at(-1)}`) ? text.slice(0, -comment.length) : text,
  )
}

const LEAD_IN =
  /^(?:(?:sure|certainly|of course|absolutely|okay|물론(?:입니다|이죠)?|네|natürlich|gerne?|bien sûr|claro)[!,.]?\s*)?(?:here(?:['’]s| is| are)|다음은|아래는|여기|hier ist|voici|aquí (?:está|tienes)|aqui está|вот|以下は|以下是|こちらが)(?=[^\n:：]*(?:translat|version|text|paragraph|sentence|rewrit|summary|correct|revis|번역|버전|요약|수정|다듬|줄인|übersetz|fassung|traduc|versi|versão|перевод|вариант|訳|要約|修正))[^\n:：]{0,80}[:：]\s*/iu
const COMMENT =
  /\n\s*\n\(?(?:let me know if you(?:['’]d| would) like (?:me|any|a|further)\b|i hope this helps|feel free to (?:adjust|modify|change|ask)|would you like me to|note: i\b|i(?:['’]ve| have)? (?:made|removed|changed|shortened|corrected|kept|tried)\b|(?:the )?(?:main )?changes (?:made|i made)\b|추가로 (?:수정|필요)|더 (?:수정|필요)|도움이 되)[\s\S]*$/iu

/** The instruction again, from its beginning or a part of it. */
function isEcho({ source, instruction, toQuote = '' }: Request, text: string): boolean {
  const [given, told, quotable, written] = [source, instruction, toQuote, text].map(lettersOf) as [
    string,
    string,
    string,
    string,
  ]
  if (written.length < LETTERS_OF_ECHO || given.includes(written)) return false
  const beginsLikeIt = told.length >= LETTERS_OF_ECHO && written.startsWith(told.slice(0, LETTERS_OF_ECHO))
  return beginsLikeIt || (told.includes(written) && !quotable.includes(written))
}

const LETTERS_OF_ECHO = 16

/** "I can't assist with that" and "Please provide the text" are no texts that anybody asked for. */
export function isRefusal(source: string, answer: string): boolean {
  return answer.length < 400 && REFUSAL.test(answer) && !REFUSAL.test(source)
}

const REFUSAL =
  /\b(?:can['’]?t|cannot|unable to|not able to) (?:assist|help|comply) with (?:that|this)\b|\bas an ai(?:,| (?:language )?model\b| assistant\b)|^(?:(?:sure|okay|of course)[!,.]? )?(?:please|could you(?: please)?) (?:provide|share|paste) (?:me with )?(?:the|your) (?:text|paragraph|sentence)\b|(?:번역|요약|수정|교정|변환)할 (?:텍스트|글|내용|문장)|^죄송하지만.*(?:요청|도와)|AI (?:언어 )?모델(?:로서|이라)/iu

/** Minutes in the language of the meeting serve whoever was there. */
function isInOther(language: string, source: string, text: string): boolean {
  const known = text.length < SHORTEST_KNOWN ? undefined : knownLanguageOf(text)
  const [wanted = ''] = language.split(' ')
  if (!known || !TOLD_APART.has(wanted) || known === knownLanguageOf(source)) return false
  return !languageName(known).startsWith(wanted)
}

/** A name, or a word that several languages share, says nothing. */
const SHORTEST_KNOWN = 12
const TOLD_APART = new Set(
  'English Korean Japanese Chinese Spanish French German Portuguese Vietnamese Russian Thai Italian'.split(' '),
)

/** No translation is so much longer than its source. In one language the text may have been asked for in more words. */
function isChatter(source: string, text: string): boolean {
  const length = source.replace(/\p{Script=Han}/gu, '--').length
  return text.length > length * 3 + 60 && knownLanguageOf(source) !== knownLanguageOf(text)
}

/** Tiny models write of meetings that never were. In another language even the right words differ. */
function isInvented(source: string, text: string): boolean {
  if (text.length < SHORTEST_INVENTION || text.length > source.length) return false
  if (knownLanguageOf(source) !== knownLanguageOf(text)) return false
  return compareUnits(unitsOf(text), keysOf(unitsOf(source))).share <= LEAST_SHARED
}

const SHORTEST_INVENTION = 200
const LEAST_SHARED = 0.1

/** A number went and another came: 35 chairs for 25. Only such as both languages write in digits are looked at. */
function hasOtherNumbers(source: string, text: string): boolean {
  const [before, after] = [source, text].map(digitsOf) as [string[], string[]]
  const isIn = (numbers: string[]) => (one: string) =>
    numbers.some((other) => other.includes(one) || one.includes(other) || isSameHour(one, other))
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

function isSameHour(one: string, other: string): boolean {
  return Math.abs(Number(one) - Number(other)) === 12 && Number(one) < 25 && Number(other) < 25
}

const QUOTED =
  /^(?:"([^"]+)"(?:\s[^"]{0,40})?|“([^”]+)”|'([^\n]+)'|‘([^’]+)’|「([^」]+)」|«([^»]+)»|„([^“”]+)[“”]|```\w*\n([\s\S]+?)\n?```)$/

/** Without the quotes that were put around all of it. */
export function unquoted(said: string, text: string): string {
  // One quote alone belongs to something that was cut off or taken off.
  const trimmed = /^[^"]*"[^"]*$/.test(text) && !said.includes('"') ? text.replace('"', '').trim() : text.trim()
  const inner = QUOTED.exec(trimmed)?.slice(1).find(Boolean)
  return inner && !QUOTED.test(said.trim()) ? inner.trim() : trimmed
}
