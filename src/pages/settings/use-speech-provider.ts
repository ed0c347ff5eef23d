import { useEffect, useRef, useState } from 'react'
import type { STTConnectionTestResult, STTProviderConfig, STTProviderMeta } from '../../shared/speech/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useTellFailure } from '../ui/use-tell-failure.ts'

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
  const tellFailure = useTellFailure()

  useEffect(() => {
    whenAnswered(desktopApi.stt.getProviders(), setProviders)
    whenAnswered(desktopApi.stt.getActiveProvider(), (provider) => {
      if (provider && !hasChosen.current) setActive(provider)
    })
  }, [])

  useEffect(() => {
    let live = true
    setRecord(null)
    setTestResult(null)
    setIsTesting(false)
    whenAnswered(desktopApi.stt.getProviderConfig({ provider: active }), (stored) => {
      if (live) setRecord({ provider: active, config: stored })
    })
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
    // It was about what stood there before.
    setTestResult(null)
    desktopApi.stt.setProviderConfig({ provider: active, config: next }).then(
      (answer) => !answer.success && tellFailure(answer.error),
      () => undefined,
    )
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

  const meta = providers.find(({ id }) => id === active)

  return {
    providers,
    active,
    /** Undefined until the providers are known. */
    meta,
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
