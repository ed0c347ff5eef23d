import { splitSpokenSentences } from '../speech/sentences.ts'
import type { TranscriptLine } from './transcript-lines.ts'

/** One speaker's turn, in seconds from the start of the recording. */
export interface DiarizationSegment {
  start: number
  end: number
  /** As the speech engine names it, such as "SPEAKER_00". */
  speaker: string
}

/** A sentence of a transcript: the least that one person says. */
interface Sentence {
  line: number
  text: string
  /** Roughly, in seconds: only the start of a line is known, and that as a whole second. */
  start: number
  length: number
}

/** Of a moment between the whole second that is written and the next. */
const ROUNDED_SECONDS = 0.5
/** How far a sentence may be from the turn that it belongs to. */
const REACH_SECONDS = 6
/** What a second between a sentence and its turn counts, against a second by which a turn is too short for its words. */
const DISTANCE_WEIGHT = 1
/** What it counts to leave a sentence without a speaker. */
const SKIP_WEIGHT = 2

/**
 * Gives each timed line the speaker who says it; others keep theirs. A line in which several speak becomes one for
 * each. The times of lines and turns are rough and words have none, so that sentences and turns are matched as
 * a whole: in their order, each turn with about as many words as one says in its time.
 */
export function applySpeakerLabels(
  lines: readonly TranscriptLine[],
  segments: readonly DiarizationSegment[],
  label: (speaker: string) => string = (speaker) => speaker,
): TranscriptLine[] {
  const turns = joinTurns(segments)
  const sentences = sentencesOf(lines, turns)
  const turnOf = matchTurns(sentences, turns)
  const said = lines.map((): { text: string; turn: DiarizationSegment | undefined }[] => [])
  sentences.forEach(({ line, text }, index) => {
    said[line]?.push({ text, turn: turns[turnOf[index] ?? -1] })
  })
  return lines.flatMap((line, index) => {
    const parts: TranscriptLine[] = []
    for (const { text, turn } of said[index] ?? []) {
      const last = parts.at(-1)
      const speaker = turn ? label(turn.speaker) : (last?.speaker ?? line.speaker)
      if (last && last.speaker === speaker) last.text += text
      else {
        const timestampMs = last && turn ? Math.max(last.timestampMs, Math.round(turn.start * 1000)) : line.timestampMs
        parts.push({ ...line, speaker, text, timestampMs })
      }
    }
    return parts.length > 0 ? parts.map((part) => ({ ...part, text: part.text.trim() })) : line
  })
}

function joinTurns(segments: readonly DiarizationSegment[]): DiarizationSegment[] {
  const turns: DiarizationSegment[] = []
  for (const segment of segments.toSorted((one, other) => one.start - other.start)) {
    const last = turns.at(-1)
    if (last?.speaker === segment.speaker && segment.start - last.end < 1) last.end = Math.max(last.end, segment.end)
    else turns.push({ ...segment })
  }
  return turns
}

function sentencesOf(lines: readonly TranscriptLine[], turns: readonly DiarizationSegment[]): Sentence[] {
  const letters = lines.reduce((sum, { text, timed }) => sum + (timed ? text.length : 0), 0)
  const seconds = turns.reduce((sum, { start, end }) => sum + end - start, 0)
  const perLetter = letters > 0 ? seconds / letters : 0
  return lines.flatMap((line, index) => {
    if (!line.timed) return []
    let start = line.timestampMs / 1000 + ROUNDED_SECONDS
    return splitSpokenSentences(line.text).map((text) => {
      const length = text.length * perLetter
      const sentence = { line: index, text, start, length }
      start += length
      return sentence
    })
  })
}

/** For each sentence the place of its turn, or -1: the cheapest way through both, found turn by turn. */
function matchTurns(sentences: readonly Sentence[], turns: readonly DiarizationSegment[]): number[] {
  const skipped = [0]
  for (const { length } of sentences) skipped.push((skipped.at(-1) ?? 0) + SKIP_WEIGHT * length)
  const skip = (from: number, to: number) => (skipped[to] ?? 0) - (skipped[from] ?? 0)
  /** By turn: the least cost of having shared out the sentences before `first + index`, and where the turn's began. */
  const ways: { first: number; costs: number[]; from: number[] }[] = []
  const costAfter = (turn: number, count: number): number => {
    const way = ways[turn]
    if (!way) return skip(0, count)
    const index = count - way.first
    if (index < 0) return Number.POSITIVE_INFINITY
    const last = way.costs.length - 1
    return index <= last ? (way.costs[index] ?? 0) : (way.costs[last] ?? 0) + skip(way.first + last, count)
  }
  let first = 0
  for (const [turn, { start, end }] of turns.entries()) {
    while (first < sentences.length && endOf(sentences[first]) < start - REACH_SECONDS) first++
    const way = { first, costs: [] as number[], from: [] as number[] }
    for (let count = first; count <= sentences.length; count++) {
      const last = sentences[count - 1]
      if (count > first && last && last.start > end + REACH_SECONDS) break
      let best = costAfter(turn - 1, count) + end - start
      let from = count
      const passed = count > first ? (way.costs.at(-1) ?? 0) + skip(count - 1, count) : best + 1
      if (passed < best) [best, from] = [passed, -1]
      let length = 0
      let distance = 0
      for (let began = count - 1; began >= first; began--) {
        const sentence = sentences[began]
        if (!sentence) break
        length += sentence.length
        const middle = sentence.start + sentence.length / 2
        distance += Math.max(0, start - middle, middle - end) * DISTANCE_WEIGHT
        const cost = costAfter(turn - 1, began) + Math.abs(length - (end - start)) + distance
        if (cost < best) [best, from] = [cost, began]
      }
      way.costs.push(best)
      way.from.push(from)
    }
    ways.push(way)
  }
  const found = sentences.map(() => -1)
  let count = sentences.length
  for (let turn = turns.length - 1; turn >= 0; turn--) {
    const { first, from } = ways[turn] ?? { first: 0, from: [] }
    count = Math.min(count, first + from.length - 1)
    while (from[count - first] === -1) count--
    const began = from[count - first] ?? count
    found.fill(turn, began, count)
    count = began
  }
  return found
}

const endOf = (sentence: Sentence | undefined) => (sentence ? sentence.start + sentence.length : 0)
