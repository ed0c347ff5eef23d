import { useCallback, useEffect, useRef, useState } from 'react'
import type { IPCResult } from '../../shared/errors.ts'
import type {
  InputInsightsSummary,
  InputPrivacyReceipt,
  InputTelemetryState,
  PersonalPhraseEntry,
} from '../../shared/typing/input-telemetry.ts'
import type { SuggestionState } from '../../shared/typing/suggestion-state.ts'
import { desktopApi } from '../desktop-api.ts'

interface InputInsights {
  telemetry: InputTelemetryState | null
  suggestion: SuggestionState | null
  summary: InputInsightsSummary | null
  receipt: InputPrivacyReceipt | null
  receiptUnavailable: boolean
  phrases: readonly PersonalPhraseEntry[]
  loading: boolean
}

const PHRASES_SHOWN = 50

/** What observation has counted and learned, with the states that change while it is looked at. */
export function useInputInsights(days = 7) {
  const [insights, setInsights] = useState<InputInsights>({
    telemetry: null,
    suggestion: null,
    summary: null,
    receipt: null,
    receiptUnavailable: false,
    phrases: [],
    loading: true,
  })
  const latest = useRef(0)
  /** A deletion refreshes when its notice ends, and another range may be chosen by then. */
  const latestDays = useRef(days)
  latestDays.current = days

  const refresh = useCallback(async (range = latestDays.current): Promise<void> => {
    latest.current += 1
    const number = latest.current
    setInsights((before) => ({ ...before, loading: true }))
    const { inputTelemetry, suggestion } = desktopApi
    const [telemetry, suggestions, summary, phrases, receipt] = await Promise.all([
      dataOf(inputTelemetry.getState()),
      dataOf(suggestion.getState()),
      dataOf(inputTelemetry.getSummary({ days: range })),
      dataOf(inputTelemetry.getPhrases({ limit: PHRASES_SHOWN })),
      dataOf(inputTelemetry.getPrivacyReceipt()),
    ])
    // Another range was chosen meanwhile, or the view is gone.
    if (number !== latest.current) return
    setInsights((before) => ({
      telemetry: telemetry ?? before.telemetry,
      suggestion: suggestions ?? before.suggestion,
      summary: summary ?? before.summary,
      phrases: phrases ?? before.phrases,
      receipt,
      receiptUnavailable: receipt === null,
      loading: false,
    }))
  }, [])

  useEffect(() => void refresh(days), [refresh, days])
  useEffect(() => {
    const subscriptions = [
      desktopApi.inputTelemetry.onStateChanged((telemetry) => setInsights((before) => ({ ...before, telemetry }))),
      desktopApi.suggestion.onStateChanged((suggestion) => setInsights((before) => ({ ...before, suggestion }))),
    ]
    return () => {
      latest.current += 1
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [])

  return { ...insights, refresh }
}

async function dataOf<Data>(request: Promise<IPCResult<Data>>): Promise<Data | null> {
  const answer = await request.catch(() => null)
  return answer?.success ? answer.data : null
}
