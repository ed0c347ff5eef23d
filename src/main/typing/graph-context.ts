import { and, desc, eq, inArray, or, type SQL, sql } from 'drizzle-orm'
import { continuationsFrom, stemContinuationsFrom } from '../../shared/typing/personal/continuations.ts'
import {
  buildQueryTerms,
  type GraphEdge,
  type GraphNode,
  rankTwoHopGraphTargets,
  scoreRelatedNodes,
} from '../../shared/typing/personal/related-sentences.ts'
import { splitSentences } from '../../shared/typing/personal/terms.ts'
import { collapseBlanks, prefixTail, SENTENCE_TERMINATORS } from '../../shared/typing/text/characters.ts'
import { analyzeWritingContext } from '../../shared/typing/text/writing-context.ts'
import { getDatabase } from '../data/database.ts'
import { personalPhrases, phraseEdges } from '../data/tables.ts'
import { readRecentNodes } from './graph-nodes.ts'

export interface PersonalGraphContext {
  /** What once followed the words before the caret. */
  continuations: string[]
  /** Sentences that once followed the one just finished. */
  followUps: string[]
  /** Sentences about the same, and what followed them. */
  related: string[]
}

export interface RetrieveContextOptions {
  /** Texts just sent from the same window, oldest first. */
  recentWrites?: readonly string[]
  appName?: string | null
}

const TERM_SCAN_LIMIT = 400
const EDGES_READ = 12
const TAIL_LENGTHS = [14, 10, 7]
const PHRASES_A_TAIL = 20
const PHRASES_FOR_STEMS = 120
const TERMINATED_END = new RegExp(`[${SENTENCE_TERMINATORS}]+$`)

export function readGraphContext(
  prefix: string,
  limit: number,
  { recentWrites = [], appName = null }: RetrieveContextOptions,
): PersonalGraphContext {
  const normalized = collapseBlanks(prefix)
  if (normalized.length < 2) return { continuations: [], related: [], followUps: [] }
  const { currentSentence, lastSentence, earlierText } = analyzeWritingContext(prefix)
  const anchor = lastSentence || (splitSentences(recentWrites.at(-1) ?? '').at(-1) ?? '')
  const nodes = readRecentNodes(TERM_SCAN_LIMIT)
  const isWritten = (text: string) => normalized.includes(text)

  const followUps = followUpsAfter(anchor, nodes, currentSentence ? 2 : 3, isWritten)
  const isKnown = (text: string) => isWritten(text) || followUps.includes(text)
  const terms = buildQueryTerms([
    { text: currentSentence, weight: 2 },
    { text: anchor, weight: 1.5 },
    { text: earlierText.slice(-200), weight: 1 },
  ])
  const ranked = scoreRelatedNodes({ terms, appName, exclude: isKnown }, nodes, limit + 2).map(({ text }) => text)
  const { follows, twoHopTargets } = walkFrom(ranked.slice(0, 3), terms, isKnown)
  const related = [
    ...ranked.flatMap((text) => [text, follows.find(({ from }) => from === text)?.to ?? text]),
    ...twoHopTargets,
  ].filter((text) => !isKnown(text))
  return {
    continuations: continuationsForTail(currentSentence || lastSentence),
    followUps,
    related: [...new Set(related)].slice(0, limit),
  }
}

/** Goes along the edges from the closest sentences, at most two steps. */
function walkFrom(anchors: readonly string[], queryTerms: Map<string, number>, exclude: (text: string) => boolean) {
  if (anchors.length === 0) return { follows: [], twoHopTargets: [] }
  const touching = readEdges(or(inArray(phraseEdges.fromPhrase, anchors), inArray(phraseEdges.toPhrase, anchors)))
  const firstHopEdges = touching.flatMap((edge): GraphEdge[] => {
    if (anchors.includes(edge.from)) return [edge]
    return edge.kind === 'shares_terms' ? [{ ...edge, from: edge.to, to: edge.from }] : []
  })
  const middles = [...new Set(firstHopEdges.map(({ to }) => to))]
  const secondHopFollowEdges =
    middles.length > 0 ? readEdges(and(eq(phraseEdges.kind, 'follows'), inArray(phraseEdges.fromPhrase, middles))) : []
  return {
    follows: touching.filter(({ kind, from }) => kind === 'follows' && anchors.includes(from)),
    twoHopTargets: rankTwoHopGraphTargets({ firstHopEdges, secondHopFollowEdges, queryTerms, exclude, limit: 2 }),
  }
}

function followUpsAfter(
  sentence: string,
  nodes: readonly GraphNode[],
  limit: number,
  exclude: (text: string) => boolean,
): string[] {
  const text = collapseBlanks(sentence.replace(TERMINATED_END, ''))
  if (text.length < 4) return []
  const isNode = getDatabase()
    .select({ id: personalPhrases.id })
    .from(personalPhrases)
    .where(eq(personalPhrases.phrase, text))
    .get()
  const sources = isNode ? [text] : closestTo(text, nodes)
  if (sources.length === 0) return []
  const edges = readEdges(and(eq(phraseEdges.kind, 'follows'), inArray(phraseEdges.fromPhrase, sources)), 2 * limit)
  return [...new Set(edges.map(({ to }) => to))].filter((to) => !exclude(to)).slice(0, limit)
}

/** Sentences that say nearly the same. */
function closestTo(text: string, nodes: readonly GraphNode[]): string[] {
  const terms = buildQueryTerms([{ text, weight: 1 }])
  if (terms.size < 2) return []
  const enough = Math.max(2, Math.ceil(0.6 * terms.size))
  return scoreRelatedNodes({ terms }, nodes, 2)
    .filter(({ sharedTerms }) => sharedTerms >= enough)
    .map((node) => node.text)
}

function continuationsForTail(sentence: string): string[] {
  const text = collapseBlanks(sentence)
  const tails = TAIL_LENGTHS.map((length) => wholeWordTail(text, length)).filter((tail) => tail.length >= 4)
  for (const tail of tails) {
    const found = continuationsFrom(mostUsedPhrases(PHRASES_A_TAIL, tail), tail)
    if (found.length > 0) return found
  }
  return tails.length > 0 ? stemContinuationsFrom(mostUsedPhrases(PHRASES_FOR_STEMS), text) : []
}

function wholeWordTail(text: string, length: number): string {
  const tail = prefixTail(text, length)
  return tail.length < text.length ? tail.slice(tail.indexOf(' ') + 1) : tail
}

/** Of those that hold the text. */
function mostUsedPhrases(limit: number, text = ''): string[] {
  return getDatabase()
    .select({ phrase: personalPhrases.phrase })
    .from(personalPhrases)
    .where(sql`instr(${personalPhrases.phrase}, ${text}) > 0`)
    .orderBy(desc(personalPhrases.count), desc(personalPhrases.lastUsedAt))
    .limit(limit)
    .all()
    .map(({ phrase }) => phrase)
}

/** The strongest first. */
export function readEdges(condition: SQL | undefined, limit = EDGES_READ): GraphEdge[] {
  return getDatabase()
    .select({
      from: phraseEdges.fromPhrase,
      to: phraseEdges.toPhrase,
      kind: phraseEdges.kind,
      weight: phraseEdges.weight,
    })
    .from(phraseEdges)
    .where(condition)
    .orderBy(desc(phraseEdges.weight), desc(phraseEdges.updatedAt))
    .limit(limit)
    .all()
}
