import { type ExtractedContinuation, extractContinuation } from '../../shared/suggestions/candidate-text.ts'
import { findUnsupportedFacts } from '../../shared/suggestions/facts.ts'
import { splitSentences } from '../../shared/typing/personal/terms.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { collapseBlanks } from '../../shared/typing/text/characters.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { SuggestionMemoryHints } from './memory-hints.ts'
import { rawChatStopSequences, renderRawChatPrompt } from './raw-chat.ts'
import { buildSuggestionPrompt, type SuggestionPromptInput } from './suggestion-prompt.ts'

export interface SuggestionModelRequest {
  prompt: string
  /** Without one, the prompt is sent as it is and not in the model's own template. */
  systemPrompt?: string
  stop: string[]
  /** The same with a blank behind the user's text, for a model that finds nothing to say without. */
  spaced?: SuggestionModelRequest
  parse(raw: string): ParsedSuggestion
  /** What to show of an answer that is still coming. */
  partial(raw: string): string
}

export interface ParsedSuggestion {
  candidate: SuggestionCandidate | null
  /** Why there is none. */
  rejected: string | null
}

export interface ModelRequestInput {
  model: string
  /** The text before the caret for which suggestions are made. */
  prefix: string
  context: TypedContext
  memory: SuggestionMemoryHints
  maxChars: number
  recentWrites?: readonly string[]
  avoidCandidates?: readonly string[]
}

const SUFFIX_READ = 200
const COPY_COMPARED = 12
const SHORTEST_COPY = 8

/** One continuation at a time: asking for many at once keeps the user waiting. */
export function buildSuggestionModelRequest(input: ModelRequestInput): SuggestionModelRequest {
  const { model, prefix, context, memory, maxChars } = input
  const known: SuggestionPromptInput = {
    prefix,
    documentText: context.documentBefore,
    suffix: suffixAfterCaret(context),
    appName: context.appName,
    windowTitle: context.windowTitle,
    recentWrites: input.recentWrites,
    avoidCandidates: input.avoidCandidates,
    phraseHints: relatedPromptHints(memory),
    continuationHints: memory.continuationHints,
    followUpHints: memory.followUpHints,
    maxChars,
  }
  const { systemPrompt, instruction, about, begun, writing, factSource, ...rest } = buildSuggestionPrompt(known)
  const prompt = renderRawChatPrompt(model, { system: systemPrompt, user: about, assistantPrefix: begun })

  const writtenSentences = splitSentences(context.documentBefore ?? prefix)
  const extract = (raw: string) =>
    extractContinuation(raw, {
      mode: writing.mode,
      prefill: begun,
      writtenSentences,
      wordFinished: rest.wordFinished,
      allowEmoji: rest.allowEmoji,
      isOwnTurn: prompt === null,
      maxChars,
    })
  const reading = (continued: (raw: string) => string) => ({
    parse: (raw: string) => parsePrefillCandidate(continued(raw), extract, factSource),
    partial: (raw: string) => extract(continued(raw))?.text ?? '',
  })
  if (prompt === null) return { ...instruction, stop: [], ...reading((raw) => ` ${raw.trimStart()}`) }
  const request = (end: string): SuggestionModelRequest => ({
    prompt: prompt + end,
    stop: rawChatStopSequences(model),
    // The blank that the prompt ends with belongs to the answer: it says that a new word starts.
    ...reading((raw) => end + raw),
  })
  return { ...request(''), ...(!/\s$/.test(begun) && { spaced: request(' ') }) }
}

function parsePrefillCandidate(
  raw: string,
  extract: (raw: string) => ExtractedContinuation | null,
  factSource: string,
): ParsedSuggestion {
  const continuation = extract(raw)
  if (!continuation) return rejected('empty')
  const { text, joint } = continuation
  const invented = findUnsupportedFacts(text, factSource)
  if (invented.length > 0) return rejected(`unsupported-facts:${invented.join('/')}`)
  if (copiesContext(text, factSource)) return rejected('copied-context')
  return { candidate: { text, rank: 0, ...(joint === 'attach' && { joint }) }, rejected: null }
}

function rejected(reason: string): ParsedSuggestion {
  return { candidate: null, rejected: reason }
}

/** A model is surest of what it can copy. */
function copiesContext(candidate: string, context: string): boolean {
  const text = collapseBlanks(candidate)
  return text.length >= SHORTEST_COPY && collapseBlanks(context).includes(text.slice(0, COPY_COMPARED))
}

function suffixAfterCaret({ caretOffset, fullText }: TypedContext): string | null {
  if (caretOffset === null || caretOffset >= fullText.length) return null
  return fullText.slice(caretOffset, caretOffset + SUFFIX_READ).trim() || null
}

function relatedPromptHints({ relatedHints, phraseHints, followUpHints }: SuggestionMemoryHints): string[] {
  const hints = new Set([...relatedHints, ...phraseHints])
  return [...hints].filter((hint) => !followUpHints.includes(hint)).slice(0, 5)
}
