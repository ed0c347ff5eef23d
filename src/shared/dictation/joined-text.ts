import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'

const ENDS_WORD = /(?:[\p{L}\p{N}%)\]”’]|\d\s?[\p{Sc}°]|\p{Extended_Pictographic}\uFE0F?)$/u
const ENDS_PHRASE = /[.,!?;:…]$/u
/** “ ends a quotation in German and begins one in English; » does it the other way round in German books. */
export const ENDS_QUOTATION = /(?:„[^„“”]*“|(?<![\p{L}\p{N}.!?…])«[^«»]*»)$/u
const IN_GERMAN_QUOTATION = /„[^„“”]*$/u
const BEGINS_WORD = /^[\p{L}\p{N}\p{Sc}\p{Extended_Pictographic}"'(“‘„«¿¡§#]/u
const UNSPACED = new RegExp(`[${UNSPACED_SCRIPTS}]`, 'u')
/** Of the word before. "이" and "가" are missing: they begin sentences as well. */
const KOREAN_ENDING =
  /^(?:[은는을를에의와과도만로께]|으로|에서|에게|한테|께서|부터|까지|마다|처럼|보다|하고|이?랑|이?라고|입니다|이에요|예요|합니다|했습니다|해요|했어요)(?!\p{sc=Hangul})/u

/** After a greeting's comma some languages go on small in the next line. */
const MAY_BEGIN_SENTENCE = /(?:^|[.!?…]["”’)]?|[^\s,]\s*\n)\s*$/u
/** Recognisers begin short ones small now and then: "agenda for Thursday." Names such as "iPhone" stay. */
const SMALL_SENTENCE = /^[\p{sc=Latin}\p{sc=Cyrillic}](?=\p{Ll}*[\s,].*[.!?…]$)/su

/** The rest of a sentence. Names such as "iPhone" may begin one. */
const GOES_ON = /^[^\S\n]*(?:\p{Ll}+(?!\p{L})|[,;:.!?…)])/u
const FULL_STOP = /(?<!\.)\.$/

export interface TextAround {
  before: string
  after: string
}

/** Of somebody who is typing on. */
export const BETWEEN_WORDS: TextAround = { before: 'a ', after: 'A' }

/** A dictated text as it is written between what stands around the caret: with blanks, unless there are some. */
export function joinedTo({ before, after }: TextAround, dictated: string): string {
  let text = dictated
  if (MAY_BEGIN_SENTENCE.test(before)) text = text.replace(SMALL_SENTENCE, (letter) => letter.toUpperCase())
  else if (GOES_ON.test(after)) text = text.replace(FULL_STOP, '')
  return `${blankBetween(before, text)}${text}${blankBetween(before + text, after)}`
}

function blankBetween(left: string, right: string): string {
  const begins = BEGINS_WORD.test(right) && !(right.startsWith('“') && IN_GERMAN_QUOTATION.test(left))
  const isApart = !begins || ![ENDS_PHRASE, ENDS_WORD, ENDS_QUOTATION].some((end) => end.test(left))
  const neighbours = left.slice(-1) + right.slice(0, 1)
  return isApart || UNSPACED.test(neighbours) || KOREAN_ENDING.test(right) ? '' : ' '
}
