import { cutText } from '../cut-text.ts'
import { latinToHangul } from '../hangul/two-set-keyboard.ts'
import { tokenizeWords } from '../hangul/words.ts'
import { type Instruction, instructionFor } from '../language/answer-language.ts'

export const TRANSCRIPT_GLOSSARY_LIMITS = {
  dictionaryEntries: 300,
  phrases: 400,
  /** Of the hint for the speech engine. */
  promptTerms: 40,
  promptChars: 240,
  vocabularyTerms: 500,
  minLearnedCount: 3,
  refineExamples: 8,
} as const

export interface DictionaryTerm {
  word: string
  /** The spellings under which the word tends to be heard, separated by ",", "/" or ";". */
  pronunciation?: string | null
}

export interface LearnedPhrase {
  text: string
  count: number
}

/** What the user's own words can do for a transcript. Never changed once it is built. */
export interface TranscriptGlossary {
  terms: string[]
  dictionary: { word: string; variants: string[] }[]
  /** How often a word was written, by its lower-case form. */
  vocabulary: Map<string, number>
  /** How to write a word, by its lower-case form. */
  canonical: Map<string, string>
  examples: string[]
  promptHint: string
}

export const EMPTY_GLOSSARY: TranscriptGlossary = {
  terms: [],
  dictionary: [],
  vocabulary: new Map(),
  canonical: new Map(),
  examples: [],
  promptHint: '',
}

/** Outranks everything that was learned. */
export const DICTIONARY_COUNT = 1000
const LONGEST_PHRASE = 200
const EXAMPLE_LENGTH = { min: 4, max: 80 }
const SHOWN = { dictionary: 30, frequentTerms: 20 }

/** Function words say nothing about the user's vocabulary. */
const STOP_WORDS =
  /^(?:그리고|그래서|그런데|그러면|그러니까|하지만|그치만|근데|저는|제가|저희|우리|너는|니가|네가|이거|그거|저거|이건|그건|저건|이런|그런|저런|지금|이제|아직|다시|일단|먼저|나중에|정말|진짜|너무|많이|조금|약간|좀더|아주|하는|해서|하면|하고|해요|합니다|입니다|있어|없어|있습니다|없습니다|같아|같은|것은|것을|수가|수도|이렇게|그렇게|저렇게|여기|거기|저기)$/

/** One line without control characters, so that no word of the user can break up a prompt. */
export function sanitizeGlossaryLine(value: string, maxChars = 120): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what this removes
  const line = value.replace(/[\u0000-\u001f\u007f\s]+/g, ' ').trim()
  return line.length <= maxChars ? line : `${cutText(line, maxChars - 1).trimEnd()}…`
}

export function splitGlossaryVariants(pronunciation: string | null | undefined, canonical: string): string[] {
  const variants = (pronunciation ?? '')
    .trim()
    .split(/[,/;]+/)
    .map((variant) => sanitizeGlossaryLine(variant))
    .filter((variant) => variant && variant.toLowerCase() !== canonical.toLowerCase())
  return [...new Set(variants)]
}

export function buildTranscriptGlossary(sources: {
  dictionary?: readonly DictionaryTerm[]
  phrases?: readonly LearnedPhrase[]
  /** A recogniser knows these, and after a row of them it writes on without punctuation. */
  mayBeWord?: (word: string) => boolean
}): TranscriptGlossary {
  const limits = TRANSCRIPT_GLOSSARY_LIMITS
  const dictionary: TranscriptGlossary['dictionary'] = []
  const vocabulary = new Map<string, number>()
  const canonical = new Map<string, string>()
  for (const { word: given, pronunciation } of (sources.dictionary ?? []).slice(0, limits.dictionaryEntries)) {
    const word = sanitizeGlossaryLine(given)
    const key = word.toLowerCase()
    if (!word || vocabulary.has(key)) continue
    dictionary.push({ word, variants: splitGlossaryVariants(pronunciation, word) })
    vocabulary.set(key, DICTIONARY_COUNT)
    canonical.set(key, word)
  }
  const terms = dictionary.map(({ word }) => word)

  const { ranked, examples } = learnPhrases((sources.phrases ?? []).slice(0, limits.phrases), canonical)
  for (const [key, count] of ranked) {
    if (count < limits.minLearnedCount) break
    if (!vocabulary.has(key) && isLearnableToken(key)) vocabulary.set(key, count)
  }
  if (vocabulary.size === 0 && examples.length === 0) return EMPTY_GLOSSARY
  // Whisper writes German nouns as small as the hint does.
  const learned = [...vocabulary.keys()]
    .slice(terms.length)
    .map((key) => canonical.get(key) ?? key)
    .filter((word) => !/^\d/.test(word) && !sources.mayBeWord?.(word))
  return { terms, dictionary, vocabulary, canonical, examples, promptHint: buildHint([...terms, ...learned]) }
}

export function isGlossaryEmpty({ dictionary, examples, vocabulary }: TranscriptGlossary): boolean {
  return dictionary.length === 0 && examples.length === 0 && vocabulary.size === 0
}

/** Adds the user's terms to what the speech engine is told beforehand. */
export function appendGlossaryHint(base: string, { promptHint }: TranscriptGlossary): string {
  return [base.trim(), promptHint].filter(Boolean).join(' ')
}

/** What a language model is told about the user's terms before it rewrites a text. */
export function buildGlossaryPromptSection(glossary: TranscriptGlossary, text: string): string {
  const { dictionary, vocabulary, canonical, examples } = glossary
  const told = instructionFor(text, GLOSSARY_TEXTS)
  const frequent = Array.from(vocabulary)
    .filter(([key, count]) => count >= TRANSCRIPT_GLOSSARY_LIMITS.minLearnedCount && key.length >= 2)
    .sort(byCountThenKey)
    .slice(0, SHOWN.frequentTerms)
    .map(([key]) => canonical.get(key) ?? key)
  const terms = dictionary
    .slice(0, SHOWN.dictionary)
    .map(({ word, variants }) => `- ${word}${variants.length > 0 ? ` (${told.heardAs}: ${variants.join(', ')})` : ''}`)
  const sections: [heading: string, lines: string[]][] = [
    [told.dictionary, terms],
    [told.frequent, frequent.length > 0 ? [frequent.join(', ')] : []],
    [told.examples, examples.map((example) => `- ${example}`)],
  ]
  return sections
    .filter(([, lines]) => lines.length > 0)
    .map(([heading, lines]) => [heading, ...lines].join('\n'))
    .join('\n\n')
}

const GLOSSARY_TEXTS: Instruction<Record<'dictionary' | 'heardAs' | 'frequent' | 'examples', string>> = {
  ko: {
    dictionary: '[사용자 용어 — 비슷하게 다르게 적혀 있으면 반드시 이 표기로 고치세요]',
    heardAs: '다르게 들리면',
    frequent: '[사용자가 자주 쓰는 용어 — 문맥상 이 단어를 말한 것이 확실하면 이 표기로 쓰세요]',
    examples: '[사용자가 실제로 쓰는 표현 — 말투·용어만 참고하고 문장을 그대로 베끼지 마세요]',
  },
  en: {
    dictionary: "[The user's terms: correct to these where the text has something similar]",
    heardAs: 'may be heard as',
    frequent: '[Words that the user often writes: use them where they are surely meant]',
    examples: '[How the user writes: for tone and terms only, copy none of it]',
  },
}

interface ExampleCandidate {
  text: string
  keys: string[]
}

/** Counts the words of the user's phrases and notes how they are written. */
function learnPhrases(phrases: readonly LearnedPhrase[], canonical: Map<string, string>) {
  const learned = new Map<string, number>()
  const hangulWords = new Set<string>()
  const candidates: ExampleCandidate[] = []
  for (const phrase of phrases) {
    const text = sanitizeGlossaryLine(phrase.text, LONGEST_PHRASE)
    const keys: string[] = []
    for (const { text: token } of tokenizeWords(text)) {
      if (!isLearnableToken(token)) continue
      if (/^[가-힣]+$/.test(token)) hangulWords.add(token)
      const key = token.toLowerCase()
      keys.push(key)
      learned.set(key, (learned.get(key) ?? 0) + Math.max(1, phrase.count))
      if (!canonical.has(key)) canonical.set(key, token)
    }
    const isExample = text.length >= EXAMPLE_LENGTH.min && text.length <= EXAMPLE_LENGTH.max
    if (isExample && candidates.length < 2 * TRANSCRIPT_GLOSSARY_LIMITS.refineExamples) candidates.push({ text, keys })
  }
  forgetLayoutSlips(learned, hangulWords, canonical)
  const ranked = Array.from(learned).sort(byCountThenKey).slice(0, TRANSCRIPT_GLOSSARY_LIMITS.vocabularyTerms)
  return { ranked, examples: chooseExamples(candidates, learned) }
}

/** "dkssud" is 안녕 typed on the English layout, if the user also writes 안녕. */
function forgetLayoutSlips(
  learned: Map<string, number>,
  hangulWords: ReadonlySet<string>,
  canonical: Map<string, string>,
): void {
  for (const key of [...learned.keys()]) {
    if (!LATIN_WORD.test(key)) continue
    const { complete, text } = latinToHangul(key)
    if (!complete || !hangulWords.has(text)) continue
    learned.delete(key)
    canonical.delete(key)
  }
}

function chooseExamples(candidates: readonly ExampleCandidate[], learned: ReadonlyMap<string, number>): string[] {
  const clean = candidates.filter(({ keys }) => !keys.some((key) => LATIN_WORD.test(key) && !learned.has(key)))
  return [...new Set(clean.map(({ text }) => text))].slice(0, TRANSCRIPT_GLOSSARY_LIMITS.refineExamples)
}

function buildHint(candidates: readonly string[]): string {
  const terms = new Map<string, string>()
  for (const term of candidates) if (!terms.has(term.toLowerCase())) terms.set(term.toLowerCase(), term)
  let list = ''
  for (const term of [...terms.values()].slice(0, TRANSCRIPT_GLOSSARY_LIMITS.promptTerms)) {
    const longer = list ? `${list}, ${term}` : term
    if (longer.length > TRANSCRIPT_GLOSSARY_LIMITS.promptChars) break
    list = longer
  }
  return list && `${HINT_HEADING}${list}.`
}

const HINT_HEADING = '용어: '

/** The terms in a hint, for recognisers that take them one by one. What else was said before them is none. */
export function termsInHint(hint: string | undefined): string[] {
  const start = hint?.lastIndexOf(HINT_HEADING) ?? -1
  if (!hint || start < 0) return []
  return hint
    .slice(start + HINT_HEADING.length)
    .replace(/\.$/, '')
    .split(', ')
    .filter(Boolean)
}

const LATIN_WORD = /^[a-z]+$/

function isLearnableToken(token: string): boolean {
  return token.length >= 2 && /^[가-힣A-Za-z0-9]+$/.test(token) && !STOP_WORDS.test(token)
}

function byCountThenKey([key, count]: [string, number], [otherKey, otherCount]: [string, number]): number {
  return otherCount - count || key.localeCompare(otherKey)
}
