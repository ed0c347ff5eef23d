import { LATIN_LETTER } from '../hangul/jamo.ts'
import { tokenizeWords, type WordToken } from '../hangul/words.ts'
import { fixKnownMisspelling } from './misspellings.ts'
import { regionTokens } from './text-surroundings.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

const LEAST_WORDS = 2
const EARLIER_CHARS = 600
const LEAST_ENGLISH_SHARE = 0.8
/** Of the commonest English words those that no other language with a dictionary here has. */
const ENGLISH_ONLY = wordList(`
  i'm i'll i've you your she they we'll we're them their his the that that's this these those are were been does
  don't can't would could should of with from and but when what which who why how there because about into very than
  think know please thanks let's i'd you're it's is it be by to we my our not can get let go need want any some make
  hi hello
`)
const SUBJECTS = wordList('i you he she it we they who that this there which these those people everyone')
/** Misspelled, and words all the same: "as was his wont", "religious cant". Only what stands before them tells. */
const RARE_WORDS = wordList('cant wont')
const BEFORE_RARE_WORDS =
  /^(?:an?|the|this|my|your|his|her|its|our|their|no|such|some|more|of|in|by|with|from|to|for|than|and|or|as|am|is|are|was|were|be|been|being|own|old|usual|common|solemn|.*(?:ous|ical|ish|al|'s))$/i

/** "I'm" and "I've" begin to say something; with a capital inside a sentence, "Im" and "Ive" are also people. */
const NOT_BEFORE_I =
  /^(?:an?|the|this|my|your|his|her|its|our|their|no|some|of|in|by|with|from|to|for|on|at|via|into|add|use|mr|ms|mrs|dr|prof|professor|dear)$/i
const BEFORE_CAPITAL_I = wordList(`
  and but so or because cause cuz that if when while since as though although until unless before after whether think
  know guess hope believe feel mean wish swear say says said tell told sure glad afraid now then today tomorrow
  yesterday tonight what where why how who which whatever whenever here there sorry yes yeah no well ok okay hi hey
  hello thanks lol like too all thing everything
`)

/** Small it is a word of many languages, and stands for numbers. */
const SMALL_I = /^i(?:['\u2019](?:m|ll|ve|d))?$/

/** These are as often meant: "he lets me", "the whats and hows". */
const COMMON_WORDS = wordList('lets hes shes whats')

/** "Jony Ive", "Samuel Thier": what follows a name with a capital of its own is rather its other half than a slip. */
export function isPartOfName(prefix: string, { text, start }: WordToken, words: WordKnowledge): boolean {
  if (!/^[A-Z][a-z]/.test(text)) return false
  const [, before = '', name = ''] = /(^|.{1,2}?)(\p{Lu}[\p{L}'’]+\.?)\s$/u.exec(prefix.slice(0, start)) ?? []
  if (!name || /^I['’]/.test(name)) return false
  const beginsSentence = before === '' || /[.!?\n]\s*$/.test(before)
  return !(beginsSentence && words.isEnglish(name.toLowerCase()))
}

/** A listed slip in the midst of English, where it doesn't matter that other languages have such a word. */
export function fixInEnglish(prefix: string, token: WordToken, words: WordKnowledge): string | null {
  const isSmallI = SMALL_I.test(token.text) && /^\s/.test(prefix.slice(token.end))
  const meant = isSmallI ? `I${token.text.slice(1)}` : fixKnownMisspelling(token.text)
  const typed = token.text.toLowerCase()
  if (meant === null || !/^[a-z'\u2019]+$/.test(typed) || COMMON_WORDS.has(typed) || token.text === 'IM') return null
  const tokens = regionTokens(prefix)
  const before = tokens[tokens.findIndex(({ start }) => start === token.start) - 1]
  const isAfterSubject = before !== undefined && SUBJECTS.has(before.text.toLowerCase())
  if ((isSmallI || /^i(?:m|ve)$/.test(typed)) && before && !mayBegin(token, before, prefix)) return null
  const isRareWord = RARE_WORDS.has(typed) && before && !BEFORE_RARE_WORDS.test(before.text)
  if (words.isEnglish(token.text) && !isSmallI && !isRareWord) return null
  const others = tokens.filter(({ text, start }) => start !== token.start && LATIN_LETTER.test(text))
  const isClearlyEnglish = others.some(({ text }) => ENGLISH_ONLY.has(text.toLowerCase().replaceAll('\u2019', "'")))
  const isWord = words.isWholeLatin(token.text)
  // "Please recomend": what is no word of its own anywhere needs less to be a slip of English.
  const leastWords = (isWord && !isSmallI) || !isClearlyEnglish ? LEAST_WORDS : 1
  if (others.length < leastWords && !isAfterSubject) return null
  const isEnglish = ({ text }: WordToken) => words.isEnglish(text) || fixKnownMisspelling(text) !== null
  // A name is of no language.
  const isName = ({ text, start }: WordToken) => /^[A-Z]/.test(text) && start > 0
  if (!others.every((other) => isEnglish(other) || isName(other))) return null
  const isTitle = others.filter(({ text }) => /^(?:[a-z]|I$)/.test(text)).length * 2 <= others.length
  if (!isAfterSubject && isWord && (isTitle || !isClearlyEnglish)) return null
  // An English title or quotation may stand in a text of another language.
  const earlier = tokenizeWords(prefix.slice(-EARLIER_CHARS)).filter(({ text }) => /^\p{Ll}+$/u.test(text))
  return earlier.filter(isEnglish).length >= LEAST_ENGLISH_SHARE * earlier.length ? meant : null
}

function mayBegin(token: WordToken, before: WordToken, prefix: string): boolean {
  // A comma or a full stop between them.
  if (/\S/.test(prefix.slice(before.end, token.start))) return true
  const isCapital = token.text.startsWith('I')
  return isCapital ? BEFORE_CAPITAL_I.has(before.text.toLowerCase()) : !NOT_BEFORE_I.test(before.text)
}
