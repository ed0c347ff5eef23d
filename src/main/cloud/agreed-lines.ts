import { joinLines } from '../../shared/joined-lines.ts'
import { deleteSyncState, getSyncState, setSyncState } from '../data/sync-state.ts'
import { linesKey, MARK_LENGTH, markOf } from './agreements.ts'

type Marks = readonly string[]

/** Keeps a mark of each line that this device and the server agree on: by them two devices' changes are told apart. */
export function noteLines(id: string, text: unknown): void {
  const marks = typeof text === 'string' ? marksOfLines(text).join('') : null
  if (marks === getSyncState(linesKey(id))) return
  if (marks === null) deleteSyncState(linesKey(id))
  else setSyncState(linesKey(id), marks)
}

/** Before a sending that may arrive without an answer: the server has this text then, or still the one from before. */
export function noteSentLines(id: string, text: unknown): void {
  if (typeof text !== 'string') return
  const known = getSyncState(linesKey(id)) ?? ''
  const sent = marksOfLines(text).join('')
  if (!known.split(' ').includes(sent)) setSyncState(linesKey(id), `${known} ${sent}`)
}

/** `original` is what the text was copied from, in case there was none before. Answers nothing where that isn't known. */
export function joinChanges(id: string, own: string, other: string, original: unknown): string | undefined {
  const first = typeof original === 'string' ? [marksOfLines(original)] : []
  const known = (getSyncState(linesKey(id)) ?? '')
    .split(' ')
    .flatMap((marks) => (marks === '' ? first : [marks.match(new RegExp(`.{${MARK_LENGTH}}`, 'g')) ?? []]))
  const others = marksOfLines(other)
  const [nearest] = known.toSorted((one, another) => differences(one, others) - differences(another, others))
  return nearest && joinLines(nearest, own, other, markOf)
}

function marksOfLines(text: string): Marks {
  return text.split('\n').map(markOf)
}

function differences(some: Marks, others: Marks): number {
  const [here, there] = [new Set(some), new Set(others)]
  return some.filter((mark) => !there.has(mark)).length + others.filter((mark) => !here.has(mark)).length
}
