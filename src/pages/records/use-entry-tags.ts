import { useCallback, useEffect, useRef, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import { validateMemoTag } from '../../shared/records/memo-tag.ts'
import type { MemoTag } from '../../shared/records/types.ts'
import { desktopApi, isDeleted, whenAnswered } from '../desktop-api.ts'

type MemoPort = typeof desktopApi.memo

type EntryTagOutcome =
  { status: 'empty' } | { status: 'added'; tag: MemoTag } | { status: 'too-long' | 'duplicate' | 'failed'; tag: string }

interface TagFailure {
  kind: 'add' | 'too-long' | 'remove'
  tag: string
}

async function addEntryTag(memo: MemoPort, historyId: string, input: string): Promise<EntryTagOutcome> {
  const tag = input.trim()
  const problem = validateMemoTag(tag)
  if (problem) return problem === 'empty' ? { status: 'empty' } : { status: 'too-long', tag }
  try {
    const answer = await memo.addTag({ historyId, tag })
    if (answer.success) return { status: 'added', tag: answer.data }
    return { status: answer.error.code === ErrorCode.MemoTagDuplicate ? 'duplicate' : 'failed', tag }
  } catch {
    return { status: 'failed', tag }
  }
}

/** The tags of one open record. `add` answers whether the input is done with. */
export function useEntryTags(historyId: string, onChanged: (() => void) | undefined) {
  const [tags, setTags] = useState<readonly MemoTag[]>([])
  const [failure, setFailure] = useState<TagFailure | null>(null)
  const latestOnChanged = useRef(onChanged)
  latestOnChanged.current = onChanged

  useEffect(() => {
    let live = true
    whenAnswered(desktopApi.memo.getTags({ historyId }), (stored) => live && setTags(stored))
    return () => {
      live = false
    }
  }, [historyId])

  const add = useCallback(
    async (input: string): Promise<boolean> => {
      const outcome = await addEntryTag(desktopApi.memo, historyId, input)
      if (outcome.status === 'empty') return false
      if (outcome.status === 'failed' || outcome.status === 'too-long') {
        setFailure({ kind: outcome.status === 'failed' ? 'add' : 'too-long', tag: outcome.tag })
        return false
      }
      setFailure(null)
      if (outcome.status === 'added') {
        setTags((before) => [...before.filter(({ tag }) => tag !== outcome.tag.tag), outcome.tag])
      }
      latestOnChanged.current?.()
      return true
    },
    [historyId],
  )

  const remove = useCallback(
    async (tag: string) => {
      if (!(await isDeleted(desktopApi.memo.removeTag({ historyId, tag })))) {
        setFailure({ kind: 'remove', tag })
        return
      }
      setFailure(null)
      setTags((before) => before.filter((entry) => entry.tag !== tag))
      latestOnChanged.current?.()
    },
    [historyId],
  )

  /** Typing again answers a failed addition; a failed removal stands until it is retried. */
  const forgetInputFailure = () => setFailure((before) => (before?.kind === 'remove' ? before : null))

  return { tags, failure, add, remove, forgetInputFailure }
}
