import { containsEmoji, MAX_CANDIDATE_CHARS, PROMPT_HEADINGS } from '../../shared/suggestions/candidate-text.ts'
import { analyzeDocumentContext } from '../../shared/suggestions/facts.ts'
import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import { hidePrivateNumbers } from '../../shared/typing/text/private-numbers.ts'
import { analyzeWritingContext, type WritingContext } from '../../shared/typing/text/writing-context.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'

export interface SuggestionPromptInput {
  prefix: string
  /** More of the text before the caret, where it could be read. */
  documentText?: string | null
  /** What stands behind the caret. */
  suffix?: string | null
  appName?: string | null
  windowTitle?: string | null
  /** What was written in the same window, oldest first. */
  recentWrites?: readonly string[]
  followUpHints?: readonly string[]
  continuationHints?: readonly string[]
  phraseHints?: readonly string[]
  avoidCandidates?: readonly string[]
  maxChars?: number
}

interface SuggestionPrompt {
  /** For models that go on with a text on their own turn. */
  systemPrompt: string
  /** The same for all others, which answer in a turn of their own. */
  instruction: { systemPrompt: string; prompt: string }
  about: string
  /** The end of the user's text, for the model to go on with. */
  begun: string
  writing: WritingContext
  /** A blank behind the last word says that it is complete. */
  wordFinished: boolean
  allowEmoji: boolean
  /** All that a suggestion may take facts from. */
  factSource: string
}

const SENTENCES_READ = 2400
const SUFFIX_CHARS = 160
const RECENT_WRITES = 4
const RECENT_WRITE_CHARS = 240
const LEAST_BEGUN = 1200
/** The text that a model sees begins at the same place for so long, and it needs to read only what is new. */
const BEGUN_STEP = 600

/** What a model is told whose turn already holds the end of the user's text. */
const SUGGESTION_PROMPTS = {
  ko: {
    system:
      '사용자가 글을 쓰고 있고, 당신의 차례에 그 글의 끝부분이 있습니다. 사용자 본인처럼 바로 뒤를 이어 쓰세요. 쓰던 문장을 끝맺거나 다음 문장 하나를 쓰고 멈추세요. 말투를 유지하고 이름·날짜·숫자를 지어내지 마세요. 최대 {{maxChars}}자.',
    instruction:
      '사용자가 글을 쓰고 있고, 그 글의 끝부분이 [지금 쓰는 글]입니다. 사용자 본인처럼 이어 쓰세요. 쓰던 문장이 끝나지 않았으면 그 마지막 단어부터 다시 써서 끝맺고, 끝났으면 다음 문장 하나를 쓰세요. 설명을 붙이지 마세요. 말투를 유지하고 이름·날짜·숫자를 지어내지 마세요. 최대 {{maxChars}}자.',
    search: '검색어입니다. 키워드 몇 개만 이어 쓰세요.',
  },
  en: {
    system:
      "The user is writing a text, and your turn holds the end of it. Go on right behind it as the user would: finish the sentence, or write the next one, then stop. Keep the text's language and tone, and invent no names, dates or numbers. At most {{maxChars}} characters.",
    instruction:
      "The user is writing a text, and [Text being written] is the end of it. Go on as the user would: finish its last sentence, beginning with its last word again, or write the next one if that is complete. Explain nothing. Keep the text's language and tone, and invent no names, dates or numbers. At most {{maxChars}} characters.",
    search: 'It is a search: add a few keywords only.',
  },
} as const

const SEARCH_CONTEXT = /google|naver|네이버|daum|다음 검색|bing|duckduckgo|youtube|검색|search/i

export function buildSuggestionPrompt(input: SuggestionPromptInput): SuggestionPrompt {
  const { windowTitle, followUpHints = [], continuationHints = [], phraseHints = [] } = input
  const maxChars = Math.min(400, Math.max(20, input.maxChars ?? MAX_CANDIDATE_CHARS))
  const source = input.documentText?.trim() ? input.documentText : input.prefix
  const writing = analyzeWritingContext(source.slice(-SENTENCES_READ))
  const recent = (input.recentWrites ?? []).filter((text) => text.trim()).slice(-RECENT_WRITES)
  const language = writing.language === 'ko' ? 'ko' : 'en'
  const texts = SUGGESTION_PROMPTS[language]
  const headings = PROMPT_HEADINGS[language]
  const search = looksLikeSearchInput(input, source) ? [texts.search] : []
  const tell = (rules: string) => [rules.replace('{{maxChars}}', String(maxChars)), ...search].join(' ')
  const about = hidePrivateNumbers(sectionsOf(input, source, recent, headings))
  const begun = hidePrivateNumbers(endOf(source, writing))
  return {
    systemPrompt: tell(texts.system),
    instruction: {
      systemPrompt: `${SUGGESTION_NO_THINK_PREFIX}\n${tell(texts.instruction)}`,
      prompt: [about, `[${headings.begun}]\n${begun}`].filter(Boolean).join('\n\n'),
    },
    about,
    begun,
    writing,
    wordFinished: /[ \t]$/.test(source),
    allowEmoji: [source, ...recent].some(containsEmoji),
    factSource: [source, windowTitle ?? '', ...recent, ...followUpHints, ...continuationHints, ...phraseHints].join(
      '\n',
    ),
  }
}

/** Without a blank at its end: models begin the next word with it. */
function endOf(source: string, { mode }: WritingContext): string {
  const text = source.replaceAll('\r\n', '\n').trimEnd()
  const start = Math.max(0, Math.floor((text.length - LEAST_BEGUN) / BEGUN_STEP) * BEGUN_STEP)
  const end = start > 0 ? text.slice(start).replace(/^\S*\s/, '') : text
  return mode === 'next-sentence' && /\n[ \t]*$/.test(source) ? `${end}\n` : end
}

/** What the end of the text doesn't tell, each under its heading. */
function sectionsOf(
  input: SuggestionPromptInput,
  source: string,
  recent: readonly string[],
  headings: (typeof PROMPT_HEADINGS)['ko' | 'en'],
): string {
  const { opening, facts } = analyzeDocumentContext(source, LEAST_BEGUN)
  const list = (items: readonly string[] = []) => items.map((item) => `- ${item}`).join('\n')
  const { followUpHints = [], continuationHints = [], phraseHints = [] } = input
  const hints = [...followUpHints, ...continuationHints, ...phraseHints].map((hint) => hint.trim())
  const sections: [heading: string, content: string][] = [
    [headings.app, [input.appName, input.windowTitle].filter(Boolean).join(' — ')],
    [headings.opening, opening],
    [headings.facts, opening && facts.join(', ')],
    [headings.recent, list(recent.map(shortened))],
    [headings.suffix, collapseBlanks(input.suffix ?? '').slice(0, SUFFIX_CHARS)],
    [headings.hints, list([...new Set(hints)].slice(0, 6))],
    [headings.avoid, list(input.avoidCandidates?.slice(0, 12))],
  ]
  return sections
    .filter(([, content]) => content)
    .map(([heading, content]) => `[${heading}]\n${content}`)
    .join('\n\n')
}

function shortened(text: string): string {
  const flat = collapseBlanks(text)
  return flat.length > RECENT_WRITE_CHARS ? `…${flat.slice(-RECENT_WRITE_CHARS)}` : flat
}

/** Whether the text is a query typed into a search page rather than a sentence. */
export function looksLikeSearchInput(
  request: { appName?: string | null; windowTitle?: string | null },
  rawText: string,
): boolean {
  const text = rawText.trim()
  if (/[.!?。\n@/]/.test(text)) return false
  const place = `${request.appName ?? ''} ${request.windowTitle ?? ''}`
  return text.length >= 1 && text.length <= 60 && SEARCH_CONTEXT.test(place)
}
