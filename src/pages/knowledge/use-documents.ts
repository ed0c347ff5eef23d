import { useCallback, useEffect, useRef, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import type { IPCResult } from '../../shared/errors.ts'
import type { RagDocument, RagIndexProgress } from '../../shared/knowledge/knowledge-state.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'

/** The documents and their indexing, followed while the page is shown. */
export function useDocuments() {
  const { t } = useI18n()
  const [list, setList] = useState<readonly RagDocument[]>([])
  const [isLoading, setIsLoading] = useState(true)
  const [hasFailed, setHasFailed] = useState(false)
  const [progress, setProgress] = useState<RagIndexProgress | null>(null)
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
        setProgress(event)
        // A document from another device shows up with its first passage.
        if (event.currentChunk <= 1) void reload()
      }),
      desktopApi.rag.onIndexComplete(async ({ documentId }) => {
        setProgress(null)
        const { isLatest, documents } = await load()
        if (!isLatest) return
        setIsLoading(false)
        if (documents?.some(({ id, indexed }) => id === documentId && !indexed)) {
          setError(translate.current('mobile.knowledge.error.indexUnavailable'))
        }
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
        else setError(resolveRagAddError(answer))
      } catch {
        setError(t('tools.knowledge.queryFailed'))
      }
    })

  const reindex = async (id: string) => {
    setError(null)
    try {
      const answer = await desktopApi.rag.reindex(id)
      // The end of the indexing run tells of a failure to embed.
      if (!answer.success && answer.error.code !== ErrorCode.RAGEmbeddingFailed) setError(answer.error.message)
    } catch {
      setError(t('mobile.knowledge.error.indexUnavailable'))
    }
  }

  return { list, isLoading, hasFailed, progress, error, isAdding, reload, add, reindex }
}

/** Somebody who closes the file dialog has made no mistake. */
export function resolveRagAddError(answer: IPCResult): string | null {
  if (answer.success) return null
  const { message, details } = answer.error
  return details?.cancelled === true ? null : message
}
