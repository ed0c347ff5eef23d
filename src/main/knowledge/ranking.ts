import { setImmediate as nextTurn } from 'node:timers/promises'
import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import { tellingWords } from '../../shared/knowledge/search-words.ts'
import { dayInWords } from '../../shared/language/day-in-words.ts'
import type { EmbeddedChunk } from './chunk-store.ts'

/** Comparing the vectors of a large collection in one go would hold up the hotkeys. */
const COMPARED_AT_ONCE = 2000
const MOST_CANDIDATES = 50
/** How much less the tenth of a list counts than its first: half as much. */
const RANK_OFFSET = 10
const WHOLE_DOCUMENTS =
  /summar|main points|overview|deadlines|요약|요점|핵심|마감일|(?:무슨|어떤) 내용|zusammenfass|r[eé]sum|要約|总结|總結|摘要|обобщ|สรุป|tóm tắt/i
const EVENTS = new RegExp(
  [
    "happen|\\bdid (?:i|we) do\\b|passier|geschah|\\bwas (?:war|gab)\\b|gemacht|무슨 일|있었던 일|(?:뭐|뭘|무엇을) ?했|s['’]est(?:-il)? passé",
    'pasó|sucedió|ocurrió|aconteceu|何(?:が(?:あ|起)|を?し)|发生|發生|做了什[么麼]|произошло|случилось|что было|เกิดอะไร|เกิดขึ้น|ทำอะไร|xảy ra|làm gì',
    // Meetings, and what is done in them.
    'meeting|discuss|talk(?:ed)? about|decide|to-?dos?\\b|besprech|besproch|beschl[oü]ss|entschieden|termine?\\b|sitzung|aufgaben',
    '회의(?!실)|결정|논의|할 일|일정|会議(?!室)|決ま|決め|話し合|予定|会议(?!室)|會議(?!室)|决定|決定|讨论|討論|待办|待辦',
    'réunion|décid|discut|parlé|rendez-vous|reuni(?:ón|ão|ones|ões)|decidi|hablamos|falamos|tareas|tarefas',
    'встреч|совещани|решили|обсуждал|говорили|ประชุม|ตัดสินใจ|คุย|cuộc họp|họp gì|quyết định|thảo luận',
  ].join('|'),
  'i',
)

interface RankedChunk {
  chunk: EmbeddedChunk
  similarity: number
}

/** What is closest to a question, best first; of equal ones the earlier. Vectors of another length score 0. */
export async function closestChunks(question: Float32Array, chunks: readonly EmbeddedChunk[]): Promise<RankedChunk[]> {
  const best: RankedChunk[] = []
  for (let start = 0; start < chunks.length; start += COMPARED_AT_ONCE) {
    for (const chunk of chunks.slice(start, start + COMPARED_AT_ONCE)) {
      const similarity = similarityOf(question, chunk.vector)
      if (best.length >= MOST_CANDIDATES && similarity <= (best.at(-1)?.similarity ?? 0)) continue
      const place = best.findIndex((other) => similarity > other.similarity)
      best.splice(place === -1 ? best.length : place, 0, { chunk, similarity })
      if (best.length > MOST_CANDIDATES) best.pop()
    }
    await nextTurn()
  }
  return best
}

/** Ids that several searches have found, the best first: by their places, because what they score can't be compared. */
export function joinByRank(lists: readonly (readonly string[])[]): string[] {
  const scores = new Map<string, number>()
  for (const ids of lists) {
    for (const [place, id] of ids.entries()) scores.set(id, (scores.get(id) ?? 0) + 1 / (RANK_OFFSET + place))
  }
  return [...scores].toSorted(([, one], [, other]) => other - one).map(([id]) => id)
}

/** Such a question has no passage that stands out: any may belong to the answer. */
export function isAboutWholeDocuments(question: string): boolean {
  return WHOLE_DOCUMENTS.test(question.normalize('NFC'))
}

/** "What happened last month?" or "지난달" have no other words that a passage could be found by. */
export function asksOnlyForTime(question: string): boolean {
  return EVENTS.test(question.normalize('NFC')) || tellingWords(question).length <= 2
}

export function buildAnswerSystemPrompt(results: readonly RagSearchResult[]): string {
  const passages = results.map(({ fileName, content }, index) => `[${index + 1}] (${fileName})\n${content}`)
  return `You are a helpful assistant. Answer the user's question only from the documents below, which a search has found and which may have nothing to do with it. If they don't hold the answer, say just that and add nothing from your own knowledge. Answer in the language of the question. Today is ${dayInWords('en')}.

Documents:
${passages.join('\n\n')}`
}

/**
 * From -1 to 1, for a question's vector of length 1. Two sums at a time keep the processor busy: this runs over
 * every chunk at every question.
 */
export function similarityOf(question: Float32Array, passage: Int8Array): number {
  const { length } = question
  if (length !== passage.length) return 0
  let product = 0
  let otherProduct = 0
  let squares = 0
  let otherSquares = 0
  let index = 0
  for (; index + 1 < length; index += 2) {
    const one = passage[index] as number
    const other = passage[index + 1] as number
    product += (question[index] as number) * one
    otherProduct += (question[index + 1] as number) * other
    squares += one * one
    otherSquares += other * other
  }
  if (index < length) {
    const last = passage[index] as number
    product += (question[index] as number) * last
    squares += last * last
  }
  return squares + otherSquares === 0 ? 0 : (product + otherProduct) / Math.sqrt(squares + otherSquares)
}
