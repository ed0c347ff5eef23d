import { useCallback, useEffect, useRef, useState } from 'react'
import type { LlmModelInfo, LlmServerStartResult, LlmServerStatus } from '../../shared/language/types.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { desktopApi } from '../desktop-api.ts'

const RECHECK_MS = 2000
const FIRST_RECHECK_MS = 1500

/** The local model server: asked when its view opens and when the user wants to know, and followed in between. */
export function useModelServer() {
  const [status, setStatus] = useState<LlmServerStatus | null>(null)
  const [models, setModels] = useState<readonly LlmModelInfo[]>([])
  const [activeModel, setActiveModel] = useState<string>(CONFIG_DEFAULTS.llmModelId)
  const [isChecking, setIsChecking] = useState(false)
  const [isStarting, setIsStarting] = useState(false)
  /** What came of the user's last wish to start it, until it is there. */
  const [startResult, setStartResult] = useState<LlmServerStartResult | null>(null)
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
      const server = await desktopApi.llm.getStatus()
      if (!isNewest()) return
      if (server.success) {
        setStatus(server.data)
        setActiveModel(server.data.activeModel)
        if (server.data.connectionState !== 'disconnected') setStartResult(null)
      }
    } catch {
      // What was known stays on screen.
    } finally {
      if (isNewest()) setIsChecking(false)
    }
  }, [])

  useEffect(() => {
    live.current = true
    void refresh()
    const subscriptions = [
      desktopApi.llm.onStatusChanged((event) => {
        // Its models come with it: connected without any, it would offer a download of gigabytes.
        if (event.status.connectionState !== 'disconnected') void refresh()
        else setStatus(event.status)
      }),
      // Whichever view has asked for the download.
      desktopApi.llm.onPullProgress((progress) => progress.status === 'success' && void refresh()),
    ]
    return () => {
      live.current = false
      clearTimeout(recheck.current)
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [refresh])

  const refreshIn = (milliseconds: number) => {
    clearTimeout(recheck.current)
    recheck.current = setTimeout(() => void refresh(), milliseconds)
  }
  const start = async () => {
    setIsStarting(true)
    setStartResult(null)
    const answer = await desktopApi.llm.startServer().catch(() => null)
    if (!live.current) return
    const result = answer?.success ? answer.data : 'failed'
    setStartResult(result)
    if (result === 'starting') refreshIn(RECHECK_MS)
    setIsStarting(false)
  }
  /** Starts an installed server without saying so. */
  const wake = async () => {
    await refresh()
    if (!live.current) return
    await desktopApi.llm.startServer().catch(() => null)
    if (live.current) refreshIn(FIRST_RECHECK_MS)
  }

  return {
    status,
    // One that is writing says "connecting".
    isConnected: status !== null && status.connectionState !== 'disconnected',
    models,
    activeModel,
    isChecking,
    isStarting,
    startResult,
    refresh: () => void refresh(),
    start: () => void start(),
    wake: () => void wake(),
  }
}

export type ModelServer = ReturnType<typeof useModelServer>
