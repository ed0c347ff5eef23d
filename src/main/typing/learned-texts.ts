import { randomUUID } from 'node:crypto'
import { and, desc, eq, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning, shouldLearnFromApp } from '../../shared/typing/applications.ts'
import type { LearnedTextSource, PersonalPhraseEntry } from '../../shared/typing/input-telemetry.ts'
import { continuationsFrom } from '../../shared/typing/personal/continuations.ts'
import { SENTENCE_BREAK } from '../../shared/typing/text/characters.ts'
import {
  extractPhrases,
  isLearnablePhrase,
  isLearnableTypedText,
  learnableText,
} from '../../shared/typing/text/learnable-text.ts'
import { countLexicalWords } from '../../shared/typing/text/lexical-words.ts'
import { getDatabase } from '../data/database.ts'
import { personalPhrases, typingSamples } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { isExcludedByUser } from './foreground-watch.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'
import { getPersonalNgramIndex } from './personal-ngram-index.ts'

interface LearningRequest {
  appName: string | null
  windowTitle: string | null
  source: LearnedTextSource
}

const log = getLogger('InputTelemetryService')

/**
 * Keeps a text of the user's own, when it is one to learn from. Consent is the caller's to check. A cut one lacks the
 * end of its last sentence, which then is none to offer.
 */
export function learnText(raw: string, request: LearningRequest, { isCut = false } = {}): void {
  const { appName, source } = request
  if (!shouldLearnFromApp(appName) || isExcludedByUser(appName)) return
  const text = learnableText(raw)
  const isWorthIt = (phrase: string) => source !== 'typed' || isLearnableTypedText(phrase)
  if (!text || !isWorthIt(text)) return
  const isShared = !isAppScopedLearning(appName)
  const sentences = isCut ? text.slice(0, text.length - (text.split(SENTENCE_BREAK).at(-1) ?? '').length) : text
  const phrases = isShared
    ? extractPhrases(sentences).filter((phrase) => isLearnablePhrase(phrase) && isWorthIt(phrase))
    : []
  const now = Date.now()
  try {
    getDatabase().transaction(() => {
      storeSample(text, request, now)
      for (const phrase of phrases) countPhrase(phrase, request, now)
    })
  } catch (thrown) {
    log.warn(`텍스트 학습 저장 실패: ${causeOf(thrown)}`)
    return
  }
  if (!isShared) return
  getPersonalNgramIndex().add(text)
  getPersonalGraphService().indexText(sentences, { source, appName, at: now })
}

function storeSample(text: string, request: LearningRequest, createdAt: number): void {
  getDatabase()
    .insert(typingSamples)
    .values({
      id: randomUUID(),
      text,
      wordCount: countLexicalWords(text),
      charCount: text.length,
      ...request,
      createdAt,
    })
    .run()
}

function countPhrase(phrase: string, { source, appName }: LearningRequest, now: number): void {
  getDatabase()
    .insert(personalPhrases)
    .values({ id: randomUUID(), phrase, source, appName, lastUsedAt: now, createdAt: now })
    .onConflictDoUpdate({
      target: personalPhrases.phrase,
      set: { count: sql`${personalPhrases.count} + 1`, lastUsedAt: now, appName },
    })
    .run()
}

export function listPhrases(limit = 100): PersonalPhraseEntry[] {
  try {
    return getDatabase()
      .select({
        id: personalPhrases.id,
        phrase: personalPhrases.phrase,
        count: personalPhrases.count,
        source: personalPhrases.source,
        appName: personalPhrases.appName,
        lastUsedAt: personalPhrases.lastUsedAt,
        createdAt: personalPhrases.createdAt,
      })
      .from(personalPhrases)
      .orderBy(desc(personalPhrases.count), desc(personalPhrases.lastUsedAt))
      .limit(Math.min(500, Math.max(1, Math.trunc(limit) || 1)))
      .all()
  } catch (thrown) {
    log.warn(`개인 문구 조회 실패: ${causeOf(thrown)}`)
    return []
  }
}

/** What the user once wrote after these words, newest first. */
export function findContinuationHints(prefixTail: string, limit = 3, options: { appName?: string } = {}): string[] {
  const tail = prefixTail.trim()
  if (tail.length < 4) return []
  try {
    const texts = getDatabase()
      .select({ text: typingSamples.text })
      .from(typingSamples)
      .where(
        and(
          sql`instr(${typingSamples.text}, ${tail}) > 0`,
          options.appName ? eq(typingSamples.appName, options.appName) : undefined,
        ),
      )
      .orderBy(desc(typingSamples.createdAt))
      .limit(40)
      .all()
    return continuationsFrom(
      texts.map(({ text }) => text),
      tail,
      limit,
    )
  } catch (thrown) {
    log.warn(`과거 이어쓰기 조회 실패: ${causeOf(thrown)}`)
    return []
  }
}
