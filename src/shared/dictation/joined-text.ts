const ENDS_WORD = /[\p{L}\p{N}%)\]”’]$/u
const ENDS_PHRASE = /[.,!?;:…]$/u
const BEGINS_WORD = /^[\p{L}\p{N}"'(“‘]/u
const WRITTEN_WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u
/** What follows may be the word's ending. */
const ENDS_KOREAN_WORD = /\p{sc=Hangul}$/u

/** After a greeting's comma some languages go on small in the next line. */
const MAY_BEGIN_SENTENCE = /(?:^|[.!?…]["”’)]?|[^\s,]\s*\n)\s*$/u
/** Recognisers begin short ones small now and then: "agenda for Thursday." Names such as "iPhone" stay. */
const SMALL_SENTENCE = /^[\p{sc=Latin}\p{sc=Cyrillic}](?=\p{Ll}*[\s,].*[.!?…]$)/su

/** A dictated text as it goes on from the text before the caret: with a blank, unless there is one. */
export function joinedTo(before: string, dictated: string): string {
  const text = MAY_BEGIN_SENTENCE.test(before)
    ? dictated.replace(SMALL_SENTENCE, (letter) => letter.toUpperCase())
    : dictated
  const isApart = !BEGINS_WORD.test(text) || !(ENDS_PHRASE.test(before) || ENDS_WORD.test(before))
  const neighbours = before.slice(-1) + text.slice(0, 1)
  if (isApart || WRITTEN_WITHOUT_BLANKS.test(neighbours) || ENDS_KOREAN_WORD.test(before)) return text
  return ` ${text}`
}
