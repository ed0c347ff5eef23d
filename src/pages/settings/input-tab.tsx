import { useCallback, useEffect, useRef, useState } from 'react'
import type { SuggestionConfigPatch } from '../../shared/typing/suggestion-state.ts'
import { desktopApi } from '../desktop-api.ts'
import { getPlatform } from '../keys/binding-text.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useInputInsights } from '../typing/use-input-insights.ts'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { ExcludedApps } from './excluded-apps.tsx'
import type { Flash } from './flash.ts'
import { IgnoredWords } from './ignored-words.tsx'
import { LiveCheck, PrivacyReceipt } from './input-receipt.tsx'
import { SettingNote } from './setting-note.tsx'
import { SettingsSection, SwitchRow } from './setting-rows.tsx'
import classes from './settings.module.css'
import { SuggestionSettings } from './suggestion-settings.tsx'

const FEEDBACK_MS = 2500

/** What the program may read, count and keep of the user's typing. Each control acts at once. */
export function InputConsentPanel() {
  const { t } = useI18n()
  const { telemetry, suggestion, receipt, receiptUnavailable, refresh } = useInputInsights()
  const { feedback, flash } = useFeedback()
  const hasConsent = telemetry?.enabled === true
  const isPaused = telemetry?.paused === true

  /** The answer isn't looked at: reading everything again shows what is true. */
  const change = async (request: Promise<unknown>) => {
    await request.catch(() => undefined)
    await refresh()
  }
  const configure = (patch: SuggestionConfigPatch) => void change(desktopApi.suggestion.setConfig(patch))
  const clearAll = async () => {
    const answer = await desktopApi.inputTelemetry.clearAll().catch(() => null)
    if (!answer?.success) {
      flash(t('input.feedback.clearFailed'), 'danger')
      return
    }
    await refresh()
    flash(t('input.feedback.cleared'))
  }

  // At once rather than piece by piece, which would push the switches away from under the pointer.
  if (!receipt && !receiptUnavailable) return null
  return (
    <>
      <SettingsSection title={t('input.consent.title')} description={t('input.consent.description')}>
        <PrivacyReceipt receipt={receipt} isUnavailable={receiptUnavailable} />
        <SwitchRow
          label={t('input.consent.collect')}
          description={t(
            hasConsent && !isPaused && telemetry?.running ? 'input.consent.running' : 'input.consent.stopped',
          )}
          checked={hasConsent}
          onChange={(enabled) => void change(desktopApi.inputTelemetry.setEnabled({ enabled }))}
        />
        <LiveCheck snapshot={telemetry?.lastSnapshot ?? null} />
        <ExcludedApps
          telemetry={telemetry}
          flash={flash}
          refresh={refresh}
          between={
            <>
              <SwitchRow
                label={t('input.consent.pause')}
                checked={isPaused}
                // A pause outlasts the consent, and typo correction waits for its end.
                disabled={!hasConsent && !isPaused}
                onChange={(paused) => void change(desktopApi.inputTelemetry.setPaused({ paused }))}
              />
              <SwitchRow
                label={t('input.consent.learnText')}
                description={t('input.consent.learnTextHint')}
                checked={telemetry?.learnTypedText === true}
                disabled={!hasConsent}
                onChange={(learnTypedText) => configure({ learnTypedText })}
              />
            </>
          }
        />
        <IgnoredWords readAt={receipt} flash={flash} />
        <div className={classes.feedbackLine}>
          <PhysicalButton tone="danger" onClick={() => void clearAll()}>
            {t('input.consent.clearAll')}
          </PhysicalButton>
          {feedback && <SettingNote tone={feedback.tone}>{feedback.message}</SettingNote>}
        </div>
        <SettingNote>{t('input.insights.statsMovedHint')}</SettingNote>
      </SettingsSection>
      <SettingsSection
        title={t('input.suggestion.title')}
        description={t(getPlatform() === 'darwin' ? 'input.suggestion.notOnMac' : 'input.suggestion.description')}
      >
        <SuggestionSettings state={suggestion} hasConsent={hasConsent} configure={configure} refresh={refresh} />
        <SwitchRow
          label={t('input.suggestion.typoAutoCorrect')}
          description={t('input.suggestion.typoAutoCorrectHint')}
          checked={suggestion?.typoAutoCorrect !== false}
          disabled={isPaused}
          onChange={(typoAutoCorrect) => configure({ typoAutoCorrect })}
        />
      </SettingsSection>
    </>
  )
}

/** One short message at a time; the next one takes its place. */
function useFeedback() {
  const [feedback, setFeedback] = useState<{ message: string; tone: 'success' | 'danger' } | null>(null)
  const timer = useRef<number>(undefined)
  useEffect(() => () => window.clearTimeout(timer.current), [])
  const flash = useCallback<Flash>((message, tone = 'success') => {
    window.clearTimeout(timer.current)
    setFeedback({ message, tone })
    timer.current = window.setTimeout(() => setFeedback(null), FEEDBACK_MS)
  }, [])
  return { feedback, flash }
}
