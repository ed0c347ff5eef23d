import { randomUUID } from 'node:crypto'
import { desc, eq, gte, inArray, or, sql } from 'drizzle-orm'
import type {
  LearnedTextSource,
  PersonalGraphQueryResult,
  PersonalGraphStats,
} from '../../shared/typing/input-telemetry.ts'
import { appKey, type GraphEdge } from '../../shared/typing/personal/related-sentences.ts'
import {
  buildSequenceEdges,
  extractTerms,
  jaccard,
  SHARES_TERMS_MIN_SIMILARITY,
  splitSentences,
} from '../../shared/typing/personal/terms.ts'
import { isLearnablePhrase } from '../../shared/typing/text/learnable-text.ts'
import { contains } from '../data/contains.ts'
import { getDatabase, onDatabaseStale } from '../data/database.ts'
import { personalPhrases, phraseEdges } from '../data/tables.ts'
import { attemptBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'
import { type PersonalGraphContext, type RetrieveContextOptions, readEdges, readGraphContext } from './graph-context.ts'
import { parseTerms, readRecentNodes } from './graph-nodes.ts'
import { countRows } from './row-count.ts'

interface IndexTextMeta {
  source: LearnedTextSource
  appName: string | null
  at?: number
}

const INCREMENTAL_SHARES_SCAN_LIMIT = 40
/** Texts sent one after another in an application within this time belong together. */
const SESSION_FOLLOWS_WINDOW_MS = 600_000
const RECENT_TEXTS = 400
const MAINTENANCE_NODE_LIMIT = 300
const MAINTENANCE_EDGE_LIMIT = 200
const DAY_MS = 86_400_000

const log = getLogger('PersonalGraphService')
const attempt = attemptBy(log)

/** The sentences that the user has written, joined by what followed what and by what they are about. */
class PersonalGraphService {
  /** By application: the sentence that the next text there may follow. */
  readonly #lastSentences = new Map<string, { phrase: string; at: number }>()

  constructor() {
    // One account's sentence must not lead to another's.
    onDatabaseStale(() => this.#lastSentences.clear())
  }

  indexText(text: string, { source, appName, at = Date.now() }: IndexTextMeta): void {
    const sentences = splitSentences(text)
      .filter(isLearnablePhrase)
      .map((phrase) => {
        const terms = extractTerms(phrase)
        return { phrase, terms, termSet: new Set(terms) }
      })
    const [first] = sentences
    const last = sentences.at(-1)
    if (!first || !last) return
    const application = appKey(appName)
    const before = application ? this.#lastSentences.get(application) : undefined
    attempt('그래프 반영 실패', undefined, () => {
      const recent = readRecentNodes(INCREMENTAL_SHARES_SCAN_LIMIT).map((node) => ({
        phrase: node.text,
        termSet: new Set(node.terms),
      }))
      getDatabase().transaction(() => {
        for (const sentence of sentences) {
          upsertNode(sentence.phrase, JSON.stringify(sentence.terms), { source, appName, at })
          for (const node of recent) {
            if (node.phrase !== sentence.phrase && sharesTerms(node, sentence)) {
              upsertEdge(node.phrase, sentence.phrase, 'shares_terms', at)
            }
          }
        }
        const isSoonAfter = before && Math.abs(at - before.at) <= SESSION_FOLLOWS_WINDOW_MS
        if (isSoonAfter && before.phrase !== first.phrase) upsertEdge(before.phrase, first.phrase, 'follows', at)
        for (const { from, to } of buildSequenceEdges(sentences.map(({ phrase }) => phrase))) {
          upsertEdge(from, to, 'follows', at)
        }
        for (const [index, sentence] of sentences.entries()) {
          for (const later of sentences.slice(index + 1)) {
            if (later.phrase !== sentence.phrase && sharesTerms(sentence, later)) {
              upsertEdge(sentence.phrase, later.phrase, 'shares_terms', at)
            }
          }
        }
      })
      if (application) this.#lastSentences.set(application, { phrase: last.phrase, at })
    })
  }

  /** What the user wrote before that bears on the text before the caret. */
  retrieveContext(prefix: string, limit = 4, options: RetrieveContextOptions = {}): PersonalGraphContext {
    return attempt('그래프 문맥 조회 실패', { continuations: [], related: [], followUps: [] }, () =>
      readGraphContext(prefix, limit, options),
    )
  }

  listRecentTexts(limit = RECENT_TEXTS): { text: string; count: number }[] {
    return attempt('그래프 원문 조회 실패', [], () =>
      getDatabase()
        .select({ text: personalPhrases.phrase, count: personalPhrases.count })
        .from(personalPhrases)
        .orderBy(desc(personalPhrases.lastUsedAt))
        .limit(limit)
        .all(),
    )
  }

  /** Joins related sentences that were learned too far apart to be compared. Answers how many edges it wrote. */
  runMaintenance(limit = MAINTENANCE_NODE_LIMIT): number {
    return attempt('그래프 유지보수 실패', 0, () => {
      const nodes = readRecentNodes(limit).map(({ text, terms }) => ({ text, termSet: new Set(terms) }))
      const pairs = nodes
        .flatMap((node, index) =>
          nodes
            .slice(index + 1)
            .flatMap((other) => (sharesTerms(node, other) ? [[node.text, other.text] as const] : [])),
        )
        .slice(0, MAINTENANCE_EDGE_LIMIT)
      const now = Date.now()
      getDatabase().transaction(() => {
        for (const [from, to] of pairs) upsertEdge(from, to, 'shares_terms', now)
      })
      if (pairs.length > 0) log.info(`그래프 유지보수: shares_terms 엣지 ${pairs.length}개 생성`)
      return pairs.length
    })
  }

  getStats(days = 30): PersonalGraphStats {
    const empty = { nodes: 0, followsEdges: 0, sharesTermsEdges: 0, topEdges: [], recentNodes: [] }
    return attempt('그래프 통계 실패', empty, () => {
      const edgesOf = (kind: GraphEdge['kind']) => countRows(phraseEdges, eq(phraseEdges.kind, kind))
      return {
        nodes: countRows(personalPhrases),
        followsEdges: edgesOf('follows'),
        sharesTermsEdges: edgesOf('shares_terms'),
        topEdges: readEdges(undefined, 12),
        recentNodes: getDatabase()
          .select({
            text: personalPhrases.phrase,
            terms: personalPhrases.terms,
            count: personalPhrases.count,
            appName: personalPhrases.appName,
          })
          .from(personalPhrases)
          .where(gte(personalPhrases.createdAt, Date.now() - days * DAY_MS))
          .orderBy(desc(personalPhrases.lastUsedAt))
          .limit(20)
          .all()
          .map((node) => ({ ...node, terms: parseTerms(node.terms) })),
      }
    })
  }

  query(text: string, limit = 12): PersonalGraphQueryResult {
    const sought = text.trim()
    const empty = { anchors: [], neighbors: [] }
    if (sought.length < 2) return empty
    return attempt('그래프 조회 실패', empty, () => {
      const anchors = getDatabase()
        .select({ text: personalPhrases.phrase, terms: personalPhrases.terms, count: personalPhrases.count })
        .from(personalPhrases)
        .where(contains(personalPhrases.phrase, sought))
        .orderBy(desc(personalPhrases.lastUsedAt))
        .limit(6)
        .all()
        .map((anchor) => ({ ...anchor, terms: parseTerms(anchor.terms) }))
      const texts = anchors.map((anchor) => anchor.text)
      const neighbors = getDatabase()
        .select({ text: phraseEdges.toPhrase, kind: phraseEdges.kind, weight: phraseEdges.weight })
        .from(phraseEdges)
        .where(inArray(phraseEdges.fromPhrase, texts))
        .orderBy(desc(phraseEdges.weight))
        .limit(limit)
        .all()
      return { anchors, neighbors }
    })
  }

  /** For the transaction that deletes the sentence: a failure has to undo that as well. */
  removePhrase(phrase: string): number {
    this.#forget(phrase)
    return getDatabase()
      .delete(phraseEdges)
      .where(or(eq(phraseEdges.fromPhrase, phrase), eq(phraseEdges.toPhrase, phrase)))
      .run().changes
  }

  /** Deletes the edges, and fails with them: they hold whole sentences. The sentences' own table is the caller's. */
  clearAll(): void {
    this.#lastSentences.clear()
    getDatabase().delete(phraseEdges).run()
    log.info('개인 그래프 엣지 전체 삭제')
  }

  /** Else the next text in the same application would bring the sentence back. */
  #forget(phrase: string): void {
    for (const [application, last] of this.#lastSentences) {
      if (last.phrase === phrase) this.#lastSentences.delete(application)
    }
  }
}

function sharesTerms(a: { termSet: ReadonlySet<string> }, b: { termSet: ReadonlySet<string> }): boolean {
  return jaccard(a.termSet, b.termSet) >= SHARES_TERMS_MIN_SIMILARITY
}

function upsertNode(phrase: string, terms: string, { source, appName, at }: Required<IndexTextMeta>): void {
  const latest = { lastUsedAt: at, terms, appName }
  getDatabase()
    .insert(personalPhrases)
    .values({ id: randomUUID(), phrase, source, createdAt: at, ...latest })
    .onConflictDoUpdate({
      target: personalPhrases.phrase,
      set: { count: sql`${personalPhrases.count} + 1`, ...latest },
    })
    .run()
}

function upsertEdge(fromPhrase: string, toPhrase: string, kind: GraphEdge['kind'], updatedAt: number): void {
  getDatabase()
    .insert(phraseEdges)
    .values({ id: randomUUID(), fromPhrase, toPhrase, kind, updatedAt })
    .onConflictDoUpdate({
      target: [phraseEdges.fromPhrase, phraseEdges.toPhrase, phraseEdges.kind],
      set: { weight: sql`${phraseEdges.weight} + 1`, updatedAt },
    })
    .run()
}

let service: PersonalGraphService | undefined

export function getPersonalGraphService(): PersonalGraphService {
  service ??= new PersonalGraphService()
  return service
}
