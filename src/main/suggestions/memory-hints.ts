import { knownLanguageOf } from '../../shared/language/text-language.ts'
import { selectPhraseHints } from '../../shared/suggestions/phrase-hints.ts'
import { isAppScopedLearning } from '../../shared/typing/applications.ts'
import { appKey, buildQueryTerms } from '../../shared/typing/personal/related-sentences.ts'
import type { SuggestionProvenance } from '../../shared/typing/suggestion-state.ts'
import { analyzeWritingContext } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { getPersonalGraphService } from '../typing/personal-graph-service.ts'

/** What the user wrote before that may help to go on with a text. */
export interface SuggestionMemoryHints {
  /** What followed the same words. */
  continuationHints: string[]
  /** What followed the sentence just finished. */
  followUpHints: string[]
  relatedHints: string[]
  phraseHints: string[]
  /** Phrases whatever the text is about. */
  fallbackPhraseHints: string[]
  /** Of the phrase hints, those from the same application. */
  appPhraseCount: number
}

const PHRASES_READ = 120
const MOST_CONTINUATIONS = 3

export function collectMemoryHints(prefix: string, context: TypedContext): SuggestionMemoryHints {
  const { appName, windowHandle, windowTitle } = context
  const observer = getInputTelemetryService()
  const recentWrites = observer.listRecentWrites({ windowHandle, appName, windowTitle }).map(({ text }) => text)
  const graph = getPersonalGraphService().retrieveContext(prefix, 4, { appName, recentWrites })
  const phrases = observer.listPhrases(PHRASES_READ)

  const { currentSentence, lastSentence } = analyzeWritingContext(prefix)
  const terms = buildQueryTerms([
    { text: currentSentence, weight: 2 },
    { text: lastSentence || (recentWrites.at(-1) ?? ''), weight: 1 },
  ])
  // Who writes in several languages goes on in the one that they are writing in.
  const language = knownLanguageOf(prefix)
  const accepts = (text: string) => !language || (knownLanguageOf(text) ?? language) === language
  const relevanceTerms = new Set(terms.keys())
  const phraseHints = selectPhraseHints(phrases, prefix, 5, { appName, relevanceTerms, accepts })
  const application = appKey(appName)
  const scoped =
    appName && isAppScopedLearning(appName)
      ? observer.findContinuationHints(currentSentence || lastSentence, MOST_CONTINUATIONS, { appName })
      : []
  return {
    continuationHints: [...scoped, ...graph.continuations].slice(0, MOST_CONTINUATIONS),
    followUpHints: graph.followUps.filter(accepts),
    relatedHints: graph.related.filter(accepts),
    phraseHints,
    fallbackPhraseHints: selectPhraseHints(phrases, prefix, 5, { appName, accepts }),
    appPhraseCount: application
      ? phrases.filter((entry) => appKey(entry.appName) === application && phraseHints.includes(entry.phrase)).length
      : 0,
  }
}

export function provenanceOf(
  mode: SuggestionProvenance['mode'],
  memory: SuggestionMemoryHints | null,
): SuggestionProvenance {
  return {
    mode,
    continuationCount: memory?.continuationHints.length ?? 0,
    relatedCount: (memory?.relatedHints.length ?? 0) + (memory?.followUpHints.length ?? 0),
    phraseCount: memory?.phraseHints.length ?? 0,
    appPhraseCount: memory?.appPhraseCount ?? 0,
  }
}
