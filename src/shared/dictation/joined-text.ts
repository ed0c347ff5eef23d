const ENDS_WORD = /[\p{L}\p{N}%)\]”’]$/u
const ENDS_PHRASE = /[.,!?;:…]$/u
const BEGINS_WORD = /^[\p{L}\p{N}"'(“‘]/u
const WRITTEN_WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u
/** What follows may be the word's ending. */
const ENDS_KOREAN_WORD = /\p{sc=Hangul}$/u

/** A dictated text as it goes on from the text before the caret: with a blank, unless there is one. */
export function joinedTo(before: string, text: string): string {
  const isApart = !BEGINS_WORD.test(text) || !(ENDS_PHRASE.test(before) || ENDS_WORD.test(before))
  const neighbours = before.slice(-1) + text.slice(0, 1)
  if (isApart || WRITTEN_WITHOUT_BLANKS.test(neighbours) || ENDS_KOREAN_WORD.test(before)) return text
  return ` ${text}`
}
