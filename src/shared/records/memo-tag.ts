const TAG_LIMIT = 80

type MemoTagProblem = 'empty' | 'too-long'

/** The one form in which tags are stored, compared and synced; the backend makes the same. */
export function normalizeMemoTag(tag: string): string {
  return tag.trim().replace(/\s+/g, ' ').toLowerCase()
}

/** Names a tag across devices, where row ids differ. */
export function memoTagKey(historyId: string, tag: string): string {
  return `${historyId}|${normalizeMemoTag(tag)}`
}

export function validateMemoTag(tag: string): MemoTagProblem | null {
  const { length } = [...normalizeMemoTag(tag)]
  if (length === 0) return 'empty'
  return length > TAG_LIMIT ? 'too-long' : null
}
