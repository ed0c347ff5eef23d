import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'

const ENDS_WORD = /(?:[\p{L}\p{M}\p{N}%)\]”’]|\d\s?[\p{Sc}°]|\p{Extended_Pictographic}\uFE0F?)$/u
/** "l’" and "all’" go on without a blank. A quotation may end so too: ‘that’s all’. */
const ENDS_ELIDED = /(?<!\p{L})(?:[cdjlmnst]|\p{L}*qu|un|\p{L}*[aeu]ll)’$/iu
const ENDS_PHRASE = /[.,!?;:…]$/u
/** “ ends a quotation in German and begins one in English; » does it the other way round in German books. */
export const ENDS_QUOTATION =
  /(?:„[^„“”]*“|(?<![\p{L}\p{N}.!?…])«[^«»]*»|(?<![\p{L}\p{N}.,!?…])(["'])(?:(?!\1).|(?<=\p{L})\1(?=\p{L}))+\1)$/u
const IN_GERMAN_QUOTATION = /„[^„“”]*$/u
/** Straight marks look alike at both ends, and like the apostrophe within a word. */
const IN_PLAIN_QUOTATION = /(?<![\p{L}\p{N}.,!?…])(["'])(?:(?!\1).|(?<=\p{L})\1(?=\p{L}))*$/u
const BEGINS_WORD = /^[\p{L}\p{N}\p{Sc}\p{Extended_Pictographic}"'(“‘„«¿¡§#]/u
const UNSPACED = new RegExp(`[${UNSPACED_SCRIPTS}]`, 'u')
/** These have blanks between their sentences, and around numbers and foreign words. */
const SPACED_SENTENCES = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u
/** Of the word before. "이" and "가" are missing: they begin sentences as well. */
const KOREAN_ENDING =
  /^(?:[은는을를에의와과도만로께]|으로|에서|에게|한테|께서|부터|까지|마다|처럼|보다|하고|이?랑|이?라고|입니다|이에요|예요|합니다|했습니다|해요|했어요)(?!\p{sc=Hangul})/u

const ENDS_SENTENCE = /(?:^|[.!?…]["”’)]?|\n)\s*$/u
/** The rest of a sentence. Names such as "iPhone" may begin one. */
const GOES_ON = /^[^\S\n]*(?:\p{Ll}+(?!\p{L})|[,;:.!?…)])/u
const FULL_STOP = /(?<!\.)\.$/
const ONE_SENTENCE = /^(?!.*[.!?…。！？]\s*\S)(.*)[.。]$/su

export interface TextAround {
  before: string
  after: string
  /** For a name, a title or what to search for, which end without a full stop. */
  isShort?: boolean
}

/** Of somebody who is typing on. */
export const BETWEEN_WORDS: TextAround = { before: 'a ', after: 'A' }

/**
 * A dictated text as it is written between what stands around the caret: with blanks, unless there are some, and
 * without its full stop where a sentence goes on. Capitals stay: which words are names, only their speaker knows.
 */
export function joinedTo({ before, after, isShort }: TextAround, dictated: string): string {
  let text = dictated
  if (isShort) text = text.replace(ONE_SENTENCE, '$1')
  else if (GOES_ON.test(after) && !ENDS_SENTENCE.test(before)) text = text.replace(FULL_STOP, '')
  const isWithinSentence = SPACED_SENTENCES.test(after.slice(0, 1))
  return `${blankBetween(before, text, isWithinSentence)}${text}${blankBetween(before + text, after, isWithinSentence)}`
}

function blankBetween(left: string, right: string, isWithinSentence: boolean): string {
  const endsQuotation = right.startsWith('“')
    ? IN_GERMAN_QUOTATION.test(left)
    : IN_PLAIN_QUOTATION.exec(left)?.[1] === right.slice(0, 1)
  const begins = BEGINS_WORD.test(right) && !endsQuotation
  const isElided = ENDS_ELIDED.test(left) && !left.includes('‘')
  const isApart = !begins || isElided || ![ENDS_PHRASE, ENDS_WORD, ENDS_QUOTATION].some((end) => end.test(left))
  const neighbours = [left.slice(-1), right.slice(0, 1)]
  const mayBeSpaced = neighbours.some((each) => SPACED_SENTENCES.test(each))
  const isOneWord = mayBeSpaced
    ? isWithinSentence && neighbours.every((each) => SPACED_SENTENCES.test(each))
    : neighbours.some((each) => UNSPACED.test(each))
  return isApart || isOneWord || KOREAN_ENDING.test(right) ? '' : ' '
}
