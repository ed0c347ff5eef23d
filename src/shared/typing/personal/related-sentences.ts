import { extractTerms, stemTerm } from './terms.ts'

export interface GraphNode {
  text: string
  terms: readonly string[]
  count: number
  lastUsedAt: number | null
  appName: string | null
}

export interface GraphEdge {
  from: string
  to: string
  kind: 'follows' | 'shares_terms'
  weight: number
}

interface ScoredGraphNode {
  text: string
  score: number
  sharedTerms: number
}

/** What is looked for, each term with its weight. */
type QueryTerms = ReadonlyMap<string, number>
type IsExcluded = (text: string) => boolean

interface RelatedNodeQuery {
  terms: QueryTerms
  appName?: string | null
  exclude?: IsExcluded
  now?: number
}

const RECENT_MS = 14 * 86_400_000
const SAME_APP_FACTOR = 1.3
const QUERY_TERMS = 12

export function buildQueryTerms(parts: readonly { text: string; weight: number }[]): Map<string, number> {
  const terms = new Map<string, number>()
  for (const { text, weight } of parts) {
    for (const term of extractTerms(text, QUERY_TERMS)) terms.set(term, Math.max(weight, terms.get(term) ?? 0))
  }
  return terms
}

/** The sentences closest to the terms; a term that few sentences have counts more. */
export function scoreRelatedNodes(
  { terms, appName, exclude, now = Date.now() }: RelatedNodeQuery,
  nodes: readonly GraphNode[],
  limit = 6,
): ScoredGraphNode[] {
  if (terms.size === 0 || nodes.length === 0) return []
  const termSets = nodes.map((node) => new Set(node.terms.map(stemTerm)))
  const rarity = new Map(
    [...terms.keys()].map((term) => {
      const holders = termSets.filter((set) => set.has(term)).length
      return [term, Math.log(1 + nodes.length / (1 + holders))]
    }),
  )
  const application = appKey(appName)
  const scored = nodes.flatMap((node, index): ScoredGraphNode[] => {
    const own = termSets[index] ?? new Set()
    const shared = [...terms].filter(([term]) => own.has(term))
    if (shared.length === 0 || exclude?.(node.text)) return []
    const overlap = shared.reduce((sum, [term, weight]) => sum + weight * (rarity.get(term) ?? 0), 0)
    const factor = application && application === appKey(node.appName) ? SAME_APP_FACTOR : 1
    const recency = node.lastUsedAt ? Math.max(0, 1 - (now - node.lastUsedAt) / RECENT_MS) : 0
    const score =
      (overlap / Math.sqrt(own.size)) * factor + 0.3 * recency + 0.1 * Math.log2(1 + Math.max(0, node.count))
    return [{ text: node.text, score, sharedTerms: shared.length }]
  })
  scored.sort((a, b) => b.score - a.score || b.sharedTerms - a.sharedTerms)
  const seen = new Set<string>()
  return scored.filter(({ text }) => !seen.has(text) && seen.add(text)).slice(0, limit)
}

/** An application's name as it is compared; none for a blank one. */
export function appKey(appName: string | null | undefined): string | null {
  return appName?.trim().toLowerCase() || null
}

/** What was written after a neighbour of the sentences at hand. */
export function rankTwoHopGraphTargets(input: {
  firstHopEdges: readonly GraphEdge[]
  secondHopFollowEdges: readonly GraphEdge[]
  queryTerms: QueryTerms
  exclude?: IsExcluded
  limit?: number
}): string[] {
  const middles = new Map<string, number>()
  for (const { to, kind, weight } of input.firstHopEdges) {
    const score = strength(weight) * (kind === 'follows' ? 1.5 : 1)
    middles.set(to, Math.max(score, middles.get(to) ?? 0))
  }
  const targets = new Map<string, number>()
  for (const { from, to, kind, weight } of input.secondHopFollowEdges) {
    const first = middles.get(from)
    if (kind !== 'follows' || first === undefined || input.exclude?.(to)) continue
    const bonus = extractTerms(to).reduce((sum, term) => sum + 0.6 * (input.queryTerms.get(term) ?? 0), 0)
    targets.set(to, (targets.get(to) ?? 0) + first * strength(weight) * 1.4 + bonus)
  }
  return [...targets]
    .sort(([, a], [, b]) => b - a)
    .slice(0, input.limit ?? 4)
    .map(([text]) => text)
}

function strength(weight: number): number {
  return Math.log2(1 + Math.max(1, weight))
}
