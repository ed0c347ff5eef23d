/** The beginning of a change command that waits for its next key. */
type PendingChange = string

/** Letters that begin to insert text, from Vim's normal mode. */
const INSERT_LETTERS = 'iIaAoOsSCR'

export function isInsertLetter(character: string): boolean {
  return INSERT_LETTERS.includes(character)
}

export function isMotionOnly(text: string): boolean {
  return /^[hjklwbe0$dugG]*$/.test(text)
}

/** What a character does in Vim's normal mode. */
export function followNormalMode(
  character: string,
  pending: PendingChange,
): { enters: 'insert' | 'command' | null; pending: PendingChange } {
  if (pending.length === 2) return { enters: 'insert', pending: '' }
  if (pending === 'c') {
    if ('iafFtT'.includes(character)) return { enters: null, pending: pending + character }
    return { enters: 'wWeEbBc$0^'.includes(character) ? 'insert' : null, pending: '' }
  }
  if (character === 'c') return { enters: null, pending: 'c' }
  if (isInsertLetter(character)) return { enters: 'insert', pending: '' }
  return { enters: character === ':' ? 'command' : null, pending: '' }
}
