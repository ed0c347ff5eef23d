import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { RagQueryResult } from '../../shared/knowledge/knowledge-state.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'

export function useQuestion() {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [isAsking, setIsAsking] = useState(false)
  const [result, setResult] = useState<RagQueryResult | null>(null)
  const [error, setError] = useState<string | null>(null)
  const latest = useRef(0)
  useEffect(
    () => () => {
      latest.current += 1
    },
    [],
  )

  const ask = async (question: string) => {
    const query = question.trim()
    if (!query) return
    latest.current += 1
    const number = latest.current
    setIsAsking(true)
    setResult(null)
    setError(null)
    const answer = await desktopApi.rag.query({ query }).catch(() => null)
    if (number !== latest.current) return
    if (answer?.success) setResult(answer.data)
    else setError(answer ? errorText(answer.error, t) : t('tools.knowledge.queryFailed'))
    setIsAsking(false)
  }
  return { text, setText, isAsking, result, error, ask }
}
