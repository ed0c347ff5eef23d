import { useCallback, useEffect, useRef, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { RagDocument, RagIndexProgress } from '../../shared/knowledge/knowledge-state.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'

/** The setup above the documents says these, and what to do. */
const SAID_BY_SETUP: readonly (TextKey | undefined)[] = ['knowledge.error.serverOff', 'knowledge.error.modelMissing']

/** The documents and their indexing, followed while the page is shown. */
export function useDocuments() {
  const { t } = useI18n()
  const [list, setList] = useState<readonly RagDocument[]>([])
  const [isLoading, setIsLoading] = useState(true)
  const [hasFailed, setHasFailed] = useState(false)
  const [progress, setProgress] = useState<readonly RagIndexProgress[]>([])
  const [error, setError] = useState<string | null>(null)
  const { isBusy: isAdding, exclusively } = useExclusive()
  const latestLoad = useRef(0)
  const translate = useRef(t)
  translate.current = t

  /** Keeps what is shown when the request fails or a later one has begun. */
  const load = useCallback(async (): Promise<{ isLatest: boolean; documents: RagDocument[] | null }> => {
    latestLoad.current += 1
    const number = latestLoad.current
    const answer = await desktopApi.rag.getDocuments().catch(() => null)
    const isLatest = number === latestLoad.current
    const documents = answer?.success ? answer.data : null
    if (isLatest && documents) setList(documents)
    return { isLatest, documents }
  }, [])

  const reload = useCallback(async () => {
    setIsLoading(true)
    const { isLatest, documents } = await load()
    if (!isLatest) return
    setHasFailed(!documents)
    setIsLoading(false)
  }, [load])

  useEffect(() => {
    void reload()
    const subscriptions = [
      desktopApi.rag.onIndexProgress((event) => {
        setProgress((before) => [...without(before, event.documentId), event].toSorted(byName))
        // A document from another device shows up with its first passage.
        if (event.currentChunk <= 1) void reload()
      }),
      desktopApi.rag.onIndexComplete(async ({ documentId }) => {
        setProgress((before) => without(before, documentId))
        const { isLatest } = await load()
        if (isLatest) setIsLoading(false)
      }),
      desktopApi.rag.onIndexFailed((failure) => {
        if (!SAID_BY_SETUP.includes(failure.reason?.key)) setError(errorText(failure, translate.current))
      }),
      // Nothing else tells of one that was deleted there, or that belongs to the account that was left.
      desktopApi.app.onDataChanged((event) => {
        if (event.type === 'cloud-sync' && event.entities.includes('knowledge_documents')) void reload()
      }),
    ]
    return () => {
      latestLoad.current += 1
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [load, reload])

  const add = () =>
    exclusively(async () => {
      setError(null)
      try {
        const answer = await desktopApi.rag.addDocument()
        if (answer.success) void reload()
        else if (answer.error.details?.cancelled !== true) setError(errorText(answer.error, t))
      } catch {
        setError(t('tools.knowledge.queryFailed'))
      }
    })

  const reindex = async (id: string) => {
    setError(null)
    try {
      const answer = await desktopApi.rag.reindex(id)
      // The end of the indexing run tells of a failure to embed.
      if (!answer.success && answer.error.code !== ErrorCode.RAGEmbeddingFailed) setError(errorText(answer.error, t))
    } catch {
      setError(t('mobile.knowledge.error.indexUnavailable'))
    }
  }

  /** Whoever asks for the documents also sets going those that had to wait for their model. */
  const onModelReady = useCallback(() => {
    setError(null)
    void load()
  }, [load])

  return { list, onModelReady, isLoading, hasFailed, progress, error, isAdding, reload, add, reindex }
}

const without = (running: readonly RagIndexProgress[], id: string) =>
  running.filter(({ documentId }) => documentId !== id)
/** Each stays in its place while several grow side by side. */
const byName = (one: RagIndexProgress, other: RagIndexProgress) =>
  one.fileName.localeCompare(other.fileName) || one.documentId.localeCompare(other.documentId)
