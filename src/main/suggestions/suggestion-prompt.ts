import { containsEmoji, MAX_CANDIDATE_CHARS } from '../../shared/suggestions/candidate-text.ts'
import { analyzeDocumentContext } from '../../shared/suggestions/facts.ts'
import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import { analyzeWritingContext, type WritingContext } from '../../shared/typing/text/writing-context.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'
import {
  buildAssistantPrefix,
  formatAge,
  LANGUAGE_LABEL,
  looksLikeSearchInput,
  PROMPT_EARLIER_CHARS,
  PROMPT_WINDOW_CHARS,
  REGISTER_LABEL,
  SUGGESTION_CONTINUE_SYSTEM_PROMPT,
  SUGGESTION_SYSTEM_PROMPT,
} from '../language/typing-prompts.ts'

export interface RecentWritePromptItem {
  text: string
  ageMs: number
}

export interface SuggestionPromptInput {
  prefix: string
  /** More of the text before the caret, where it could be read. */
  documentText?: string | null
  /** What stands behind the caret. */
  suffix?: string | null
  appName?: string | null
  windowTitle?: string | null
  /** Oldest first. */
  recentWrites?: readonly RecentWritePromptItem[]
  followUpHints?: readonly string[]
  continuationHints?: readonly string[]
  phraseHints?: readonly string[]
  avoidCandidates?: readonly string[]
  candidates?: number
  maxChars?: number
  /** The end of the user's text will stand on the model's turn. */
  prefill?: boolean
}

interface SuggestionPrompt {
  systemPrompt: string
  text: string
  assistantPrefix: string | null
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

export function buildSuggestionPrompt(input: SuggestionPromptInput): SuggestionPrompt {
  const { prefill = false, windowTitle, followUpHints = [], continuationHints = [], phraseHints = [] } = input
  const candidates = prefill ? 1 : clamp(input.candidates ?? 3, 1, 5)
  const maxChars = clamp(input.maxChars ?? MAX_CANDIDATE_CHARS, 20, 400)
  const source = input.documentText?.trim() ? input.documentText : input.prefix
  const writing = analyzeWritingContext(source.slice(-SENTENCES_READ), PROMPT_EARLIER_CHARS)
  const recent = (input.recentWrites ?? []).filter(({ text }) => text.trim()).slice(-RECENT_WRITES)
  const recentTexts = recent.map(({ text }) => text)

  const directives = directivesFor(writing, looksLikeSearchInput(input, source))
  directives.push(
    prefill ? '당신의 차례에 적힌 사용자 글 바로 뒤부터 이어 쓰세요.' : `후보 ${candidates}개를 한 줄씩 출력하세요.`,
  )
  const system = prefill
    ? SUGGESTION_CONTINUE_SYSTEM_PROMPT
    : `${SUGGESTION_NO_THINK_PREFIX}\n${SUGGESTION_SYSTEM_PROMPT}`
  return {
    systemPrompt: system.replace('{{maxChars}}', String(maxChars)),
    text: [...contextSections(input, source, writing, recent), `[이어 쓰기 지시]\n${directives.join('\n')}`].join(
      '\n\n',
    ),
    assistantPrefix: prefill ? buildAssistantPrefix(writing, source) : null,
    writing,
    wordFinished: /[ \t]$/.test(source),
    allowEmoji: [source, ...recentTexts].some(containsEmoji),
    factSource: [
      source,
      windowTitle ?? '',
      ...recentTexts,
      ...followUpHints,
      ...continuationHints,
      ...phraseHints,
    ].join('\n'),
  }
}

function directivesFor({ mode, language, register }: WritingContext, isSearch: boolean): string[] {
  return [
    mode === 'complete-sentence'
      ? '[지금 쓰는 문장]의 나머지 부분만 쓰세요. 문장을 자연스럽게 끝맺으세요.'
      : '[직전 문장] 다음에 이어질 새 문장 하나를 쓰세요.',
    ...(isSearch ? ['입력: 검색어입니다. 문장이 아니라 검색어 키워드 몇 개로만 짧게 이어 쓰세요.'] : []),
    `언어: ${LANGUAGE_LABEL[language]}`,
    ...(language === 'ko' && register ? [`말투: ${REGISTER_LABEL[register]}`] : []),
  ]
}

/** Those that have something to say, each under its label. */
function contextSections(
  input: SuggestionPromptInput,
  source: string,
  { earlierText, lastSentence, currentSentence }: WritingContext,
  recent: readonly RecentWritePromptItem[],
): string[] {
  const { opening, facts } = analyzeDocumentContext(source, PROMPT_WINDOW_CHARS)
  const list = (items: readonly string[] = [], most = items.length) =>
    items
      .slice(0, most)
      .map((item) => `- ${item}`)
      .join('\n')
  const sections: [label: string, content: string][] = [
    ['[현재 앱]', [input.appName, input.windowTitle].filter(Boolean).join(' — ')],
    ['[글의 첫머리]', opening],
    ['[글에 나온 사실]', facts.join(', ')],
    ['[이 창에서 조금 전에 쓴 글 — 오래된 것부터]', list(recent.map(describeRecentWrite))],
    ['[앞 문맥]', earlierText],
    ['[직전 문장]', lastSentence],
    ['[지금 쓰는 문장 — 아직 끝나지 않음]', currentSentence],
    ['[커서 뒤에 이미 있는 텍스트 — 이것과 겹치지 않게]', collapseBlanks(input.suffix ?? '').slice(0, SUFFIX_CHARS)],
    ['[사용자가 평소 직전 문장 같은 말 뒤에 이어 쓴 문장]', list(input.followUpHints, 3)],
    ['[사용자가 같은 표현 뒤에 실제로 이어 쓴 내용]', list(input.continuationHints, 3)],
    ['[관련해서 사용자가 쓴 문장]', list(input.phraseHints, 5)],
    ['[이미 제안한 문장 — 아래와 겹치지 않는 다른 문장을 쓰세요]', list(input.avoidCandidates, 12)],
  ]
  return sections.filter(([, content]) => content).map(([label, content]) => `${label}\n${content}`)
}

function describeRecentWrite({ text, ageMs }: RecentWritePromptItem): string {
  const flat = collapseBlanks(text)
  const shown = flat.length > RECENT_WRITE_CHARS ? `…${flat.slice(-RECENT_WRITE_CHARS)}` : flat
  return `(${formatAge(ageMs)}) ${shown}`
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}
