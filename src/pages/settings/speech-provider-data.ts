import { useEffect, useRef, useState } from 'react'
import type { STTConnectionTestResult, STTProviderConfig, STTProviderMeta } from '../../shared/speech/types.ts'
import { desktopApi } from '../desktop-api.ts'

/**
 * The chosen provider and its stored record. The record is kept under its provider: while another
 * provider's is still on its way nothing can be edited or tested, so that no key reaches a stranger.
 */
export function useSpeechProvider(stored: string | undefined) {
  const [providers, setProviders] = useState<readonly STTProviderMeta[]>([])
  const [active, setActive] = useState(stored || 'local')
  const [record, setRecord] = useState<{ provider: string; config: STTProviderConfig } | null>(null)
  const [isTesting, setIsTesting] = useState(false)
  const [testResult, setTestResult] = useState<STTConnectionTestResult | null>(null)
  const latestActive = useRef(active)
  latestActive.current = active
  const hasChosen = useRef(false)

  useEffect(() => {
    let live = true
    desktopApi.stt.getProviders().then(
      (answer) => live && answer.success && setProviders(answer.data),
      () => undefined,
    )
    desktopApi.stt.getActiveProvider().then(
      (answer) => {
        if (live && !hasChosen.current && answer.success && answer.data) setActive(answer.data)
      },
      () => undefined,
    )
    return () => {
      live = false
    }
  }, [])

  useEffect(() => {
    let live = true
    setRecord(null)
    setTestResult(null)
    setIsTesting(false)
    desktopApi.stt.getProviderConfig({ provider: active }).then(
      (answer) => live && answer.success && setRecord({ provider: active, config: answer.data }),
      () => undefined,
    )
    return () => {
      live = false
    }
  }, [active])

  const config = record?.provider === active ? record.config : null

  const choose = (provider: string) => {
    hasChosen.current = true
    setActive(provider)
    desktopApi.stt.setProvider({ provider }).catch(() => undefined)
  }
  const edit = (change: Partial<Pick<STTProviderConfig, 'apiKey' | 'baseUrl' | 'modelId'>>) => {
    if (!config) return
    const next = { ...config, ...change }
    setRecord({ provider: active, config: next })
    desktopApi.stt.setProviderConfig({ provider: active, config: next }).catch(() => undefined)
  }
  const test = async () => {
    if (!config) return
    setIsTesting(true)
    setTestResult(null)
    const { apiKey, baseUrl, modelId } = config
    const answer = await desktopApi.stt.testConnection({ provider: active, apiKey, baseUrl, modelId }).catch(() => null)
    if (latestActive.current !== active) return
    if (answer?.success) setTestResult(answer.data)
    setIsTesting(false)
  }

  return {
    providers,
    active,
    /** Undefined until the providers are known. */
    meta: providers.find(({ id }) => id === active),
    /** Null until the active provider's own record is there. */
    config,
    choose,
    edit,
    isTesting,
    testResult,
    test: () => void test(),
  }
}

export type SpeechProvider = ReturnType<typeof useSpeechProvider>
