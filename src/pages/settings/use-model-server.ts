import { useCallback, useEffect, useRef, useState } from 'react'
import type { LlmModelInfo, LlmServerStatus } from '../../shared/language/types.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'

const RECHECK_MS = 2000

export interface StartFeedback {
  tone: 'normal' | 'danger'
  message: string
}

const START_FEEDBACK: Record<string, [StartFeedback['tone'], string]> = {
  running: ['normal', 'running'],
  starting: ['normal', 'started'],
  'not-installed': ['danger', 'notInstalled'],
}

/** The local model server as the settings show it: read when they open and when the user asks. */
export function useModelServer() {
  const { t } = useI18n()
  const [status, setStatus] = useState<LlmServerStatus | null>(null)
  const [models, setModels] = useState<readonly LlmModelInfo[]>([])
  const [isChecking, setIsChecking] = useState(false)
  const [isStarting, setIsStarting] = useState(false)
  const [feedback, setFeedback] = useState<StartFeedback | null>(null)
  const latest = useRef(0)
  const recheck = useRef<ReturnType<typeof setTimeout>>(undefined)
  const live = useRef(true)

  const refresh = useCallback(async () => {
    latest.current += 1
    const number = latest.current
    const isNewest = () => live.current && latest.current === number
    setIsChecking(true)
    try {
      const check = await desktopApi.llm.checkConnection()
      if (!isNewest()) return
      if (check.success) setModels(check.data.models)
      const answer = await desktopApi.llm.getStatus()
      if (isNewest() && answer.success) setStatus(answer.data)
    } catch {
      // What was known stays on screen.
    } finally {
      if (isNewest()) setIsChecking(false)
    }
  }, [])

  useEffect(() => {
    live.current = true
    void refresh()
    return () => {
      live.current = false
      clearTimeout(recheck.current)
    }
  }, [refresh])

  const start = async () => {
    setIsStarting(true)
    setFeedback(null)
    const answer = await desktopApi.llm.startServer().catch(() => null)
    if (!live.current) return
    const result = answer?.success ? answer.data : ''
    const [tone, text] = START_FEEDBACK[result] ?? ['danger', 'failed']
    setFeedback({ tone, message: t(`settings.llm.feedback.${text}`) })
    if (result === 'starting') {
      clearTimeout(recheck.current)
      recheck.current = setTimeout(() => void refresh(), RECHECK_MS)
    }
    setIsStarting(false)
  }

  return {
    status,
    models,
    isChecking,
    isStarting,
    feedback,
    refresh: () => void refresh(),
    start: () => void start(),
  }
}

export type ModelServer = ReturnType<typeof useModelServer>
