import { NEEDS_NO_BLANK } from '../typing/text/joined-texts.ts'

/** Opening marks, and signs that belong to what follows, as in "docs/" and "@". */
const OPENS = /[\s\p{Ps}\p{Pi}\p{Pd}\p{Pc}"'/\\@#]$/u
/** Of the marks that open a quotation here and end one there, one that follows a word ends it. */
export const ENDS_QUOTATION = /[^\s\p{Ps}\p{Pi}]["'“‘]$/u
const CLOSES = /^(?:[\s\p{Pe}\p{Pf}\p{Terminal_Punctuation}…%]|["'“‘](?![\p{L}\p{N}]))/u

const GOES_ON = /^[^\S\n]*[\p{Ll}\p{Pe}\p{Terminal_Punctuation}…]/u
const ENDS_SENTENCE = /[\p{Sentence_Terminal}…\r\n][ "'\p{Pe}\p{Pf}]*$/u
const LINE_GOES_ON = /^.*\S/
/** Recognisers end whatever they hear with a full stop, also a name or a subject. Several sentences keep theirs. */
export const withoutFullStop = (spoken: string) =>
  spoken.replace(/^((?:[^\p{Sentence_Terminal}…]|\.(?=\d))+)[.。]$/u, '$1')

export interface TextAround {
  before: string
  /** What gives way to the dictated text. */
  selected?: string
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
export function joinedTo({ before, selected = '', after, isShort }: TextAround, dictated: string): string {
  const goesOn = selected ? !ENDS_SENTENCE.test(selected) && LINE_GOES_ON.test(after) : GOES_ON.test(after)
  const text = isShort || goesOn ? withoutFullStop(dictated) : dictated
  // "아침" in "아침에" had none, and what takes its place gets none.
  const blankBefore = /^(?:\s|$)/.test(selected) ? blankBetween(before, text) : ''
  const blankAfter = /(?:^|\s)$/.test(selected) ? blankBetween(text, after) : ''
  return blankBefore + text + blankAfter
}

function blankBetween(left: string, right: string): string {
  if (left === '' || right === '') return ''
  const isOpen = OPENS.test(left) && !ENDS_QUOTATION.test(left)
  const isUnspaced = NEEDS_NO_BLANK.test(left) || NEEDS_NO_BLANK.test(right.slice(0, 1))
  return isOpen || CLOSES.test(right) || isUnspaced ? '' : ' '
}
