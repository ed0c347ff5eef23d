import { cutText } from '../../cut-text.ts'
import { collapseBlanks, SENTENCE_BREAK } from './characters.ts'
import { countLexicalWords } from './lexical-words.ts'
import { holdsPrivateNumber } from './private-numbers.ts'

/** Arrows, box drawing, symbols: the marks of terminal interfaces and status lines. */
export const NON_PROSE_GLYPH_PATTERN = /[\u2190-\u21ff\u2500-\u27bf\u2b00-\u2bff]/
const MIN_LETTER_RATIO = 0.6
const MAX_SAMPLE_CHARS = 500
/** A transcript may last hours, and no more than a sample of it is kept. */
const LONGEST_READ = 20_000
const MIN_TYPED_SAMPLE_CHARS = 4
const JAMO_END = /(?<![\u3131-\u318e])[\u3131-\u318e]+$/
/** The remains of emoji that a program cut in half, and characters without a meaning of their own. */
const BROKEN = /[\ue000-\uf8ff]|[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/g
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
const CONTROL = /[\u0000-\u001f\u007f]/g

/** Whether a text is prose that may be kept, not a time, a counter, the frame of a terminal program or a private number. */
export function isLearnablePhrase(text: string): boolean {
  if (NON_PROSE_GLYPH_PATTERN.test(text)) return false
  const dense = text.replace(/\s+/g, '')
  // Thai writes many vowels and all tones as marks.
  const letters = dense.match(/[\p{L}\p{M}]/gu)?.length ?? 0
  return dense.length >= 2 && letters >= MIN_LETTER_RATIO * dense.length && !holdsPrivateNumber(text)
}

/** The lines worth learning, as one line; empty when there are none. */
export function learnableText(raw: string): string {
  const lines = raw
    .slice(0, LONGEST_READ)
    .split(/\r?\n/)
    .map(stripTrailingJamo)
    .filter((line) => isLearnablePhrase(line) && !isUrlLike(line))
  return sanitizeSample(lines.join('\n'))
}

function sanitizeSample(raw: string): string {
  const text = collapseBlanks(raw.replace(BROKEN, '').replace(CONTROL, ' '))
  return text.length < 2 ? '' : cutText(text, MAX_SAMPLE_CHARS)
}

/** What was typed has to be finished and more than a word or two of letters. */
export function isLearnableTypedText(text: string): boolean {
  return (
    text.search(BROKEN) < 0 &&
    !isUrlLike(text) &&
    stripTrailingJamo(text) === text &&
    text.replace(/\s+/g, '').length >= MIN_TYPED_SAMPLE_CHARS
  )
}

export function isUrlLike(line: string): boolean {
  const text = line.trim()
  return !/\s/.test(text) && (/^www\./i.test(text) || /[/=&]/.test(text))
}

/** Without the beginnings of a syllable that was never finished; laughter stays. */
function stripTrailingJamo(line: string): string {
  const run = JAMO_END.exec(line)?.[0]
  return !run || isExpressiveJamo(run) ? line : line.slice(0, -run.length).trimEnd()
}

function isExpressiveJamo(run: string): boolean {
  return run.length >= 2 && (/^[ㅋㅎㅠㅜ]+$/.test(run) || new Set(run).size === 1)
}

/** The phrases of a text that may come up again. */
export function extractPhrases(text: string, maxPhrases = 4, minChars = 6): string[] {
  const phrases = text
    .split(SENTENCE_BREAK)
    .map(collapseBlanks)
    .filter((piece) => piece.length >= minChars && piece.length <= 160 && countLexicalWords(piece) >= 2)
  return [...new Set(phrases)].slice(0, maxPhrases)
}
