import { knownLanguageOf } from '../language/text-language.ts'
import { joinTexts } from '../typing/text/joined-texts.ts'

interface Timed {
  text: string
  /** In seconds. */
  start: number
  end: number
}

const SENTENCE_END = /[.?!…。？！]["'”’»」』)]*$/
/** After it, somebody begins anew, whatever the signs say. */
const LONGEST_PAUSE = 1.5
/** Some recognisers write no signs at all. */
const LONGEST_TEXT = 240
const DASH = /(^|[.?!]\s+)[-–]\s*(?=\p{L})/gu
/** "iPhone" stays so. */
const SMALL_LETTER = /^\p{Ll}(?!\p{Lu})/u

/**
 * Where the next sentence of a transcript or of a model's answer begins, behind the blanks: "3.5" stays whole, and
 * scripts without blanks need none.
 */
const NEXT_SENTENCE = /(?=\S)(?<=(?:[.?!…]["'”’»)]*\s|\n)\s*)|(?=[^\s"'”’」』）])(?<=[。？！]["'”’」』）]*\s*)/u
const NEXT_SENTENCE_HERE = new RegExp(NEXT_SENTENCE, 'uy')

/** Typed text has its own rules: there the last sentence is still being written. Together they are the whole text. */
export const splitSpokenSentences = (text: string) => text.split(NEXT_SENTENCE)

export function beginsSpokenSentence(text: string, at: number): boolean {
  NEXT_SENTENCE_HERE.lastIndex = at
  return NEXT_SENTENCE_HERE.test(text)
}

const endsSpokenSentence = (text: string) => SENTENCE_END.test(text.trim())

/** A line of a transcript as people write it. Whisper puts a dash where another speaks. */
export const asWrittenLine = (text: string, language?: string) => withWideMarks(text.replace(DASH, '$1'), language)

/**
 * Whisper writes Chinese, and now and then Japanese, with the marks of English, or with a mere blank for a comma.
 * Japanese has no blanks, also not beside foreign words.
 */
export function withWideMarks(text: string, language = 'auto'): string {
  const wide = text.match(WIDE_LETTERS)?.length ?? 0
  // An English or a Korean sentence with a Japanese name.
  if (wide === 0 || (text.match(OTHER_LETTERS)?.length ?? 0) > 2 * wide || HANGUL.test(text)) return text
  // A short sentence may have no kana.
  const isJapanese = JAPANESE.test(language) || /[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)
  const comma = isJapanese ? '、' : '，'
  return text
    .replace(NARROW_MARK, (_, mark: string) => (mark === ',' ? comma : (WIDE_MARKS[mark] ?? mark)))
    .replace(isJapanese ? BLANK_BESIDE_WIDE : BLANK_BETWEEN_WIDE, isJapanese ? '' : comma)
}

const JAPANESE = /^(?:ja|jpn|japanese)(?![a-z])/i
const HANGUL = /\p{Script=Hangul}/u
const WIDE_LETTERS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu
const OTHER_LETTERS = /(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])\p{L}/gu
const WIDE_MARKS: Record<string, string> = { '.': '。', '?': '？', '!': '！', ':': '：', ';': '；' }
const WIDE_LETTER = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}ー」』”）]'
/** A full stop may also be that of a file's name. */
const NARROW_MARK = new RegExp(`(?<=${WIDE_LETTER})([,?!:;]|\\.(?=\\s|$|${WIDE_LETTER}))[^\\S\\n]*`, 'gu')

const BLANK_BETWEEN_WIDE = new RegExp(`(?<=${WIDE_LETTER}) +(?=${WIDE_LETTER})`, 'gu')
const BLANK_BESIDE_WIDE = new RegExp(
  `(?<=${WIDE_LETTER}) +(?=[\\p{L}\\p{N}])|(?<=[\\p{L}\\p{N}]) +(?=${WIDE_LETTER})`,
  'gu',
)

/**
 * Recognisers part their text where they like: makes each part one that ends where a sentence does. One that follows a
 * whole sentence, as `before` tells of the first, begins with a capital.
 */
export function endAtSentences<Segment extends Timed>(segments: readonly Segment[], before = ''): Segment[] {
  const joined: Segment[] = []
  const spoken = knownLanguageOf([before, ...segments.map(({ text }) => text)].join(' '))
  const language = spoken === 'ja' ? spoken : undefined
  for (const part of segments) {
    const segment = { ...part, text: asWrittenLine(part.text.trim(), language) }
    const last = joined.at(-1)
    const goesOn =
      last &&
      !endsSpokenSentence(last.text) &&
      segment.start - last.end < LONGEST_PAUSE &&
      last.text.length + segment.text.length < LONGEST_TEXT
    if (goesOn) {
      last.text = joinTexts([last.text, segment.text])
      last.end = segment.end
    } else {
      const previous = last?.text ?? before
      if (!previous || endsSpokenSentence(previous)) {
        segment.text = segment.text.replace(SMALL_LETTER, (letter) => letter.toUpperCase())
      }
      joined.push(segment)
    }
  }
  return joined
}
