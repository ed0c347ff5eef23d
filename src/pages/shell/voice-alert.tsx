import { useEffect, useRef, useState } from 'react'
import { dictationErrorText } from '../../shared/errors/dictation-error.ts'
import { presentError, settingsTabOf } from '../../shared/errors/error-presentation.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import { desktopApi } from '../desktop-api.ts'
import type { SettingsTabId } from '../navigation/routes.ts'
import { useI18n } from '../texts/i18n.tsx'
import { InNoticeStack, NoticeBar } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'

const SHOWN_MS = 6000

interface Alert {
  text: string
  severity: 'error' | 'warning'
  settingsTab: SettingsTabId | null
}

/** Tells in the main window why a dictation failed or went another way; unlike a notice, a click elsewhere closes it. */
export function VoiceAlert({ onOpenSettings }: { onOpenSettings: (tab: SettingsTabId) => void }) {
  const { t } = useI18n()
  const [alert, setAlert] = useState<Alert | null>(null)
  const box = useRef<HTMLDivElement>(null)
  const translate = useRef(t)
  translate.current = t

  useEffect(
    () =>
      desktopApi.zared.onError(({ errorCode, reason, severity = 'error' }) => {
        const presentation = presentError({ context: 'zared', code: errorCode, severity })
        setAlert({
          text: dictationErrorText({ code: errorCode, reason, severity }, translate.current),
          severity,
          settingsTab: settingsTabOf(presentation),
        })
      }),
    [],
  )

  useEffect(
    () =>
      desktopApi.llm.premium.onFallback(({ reason }) => {
        const cause = reason ? errorText({ reason }, translate.current) : ''
        const text = joinSentences(translate.current('zared.warning.cloudFallback'), cause)
        setAlert({ text, severity: 'warning', settingsTab: 'llm' })
      }),
    [],
  )

  useEffect(() => {
    if (!alert) return
    const close = () => setAlert(null)
    const closeOutside = (event: PointerEvent) => {
      if (!box.current?.contains(event.target as Node)) close()
    }
    const timer = setTimeout(close, SHOWN_MS)
    window.addEventListener('pointerdown', closeOutside)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('pointerdown', closeOutside)
    }
  }, [alert])

  if (!alert) return null
  const { text, severity, settingsTab } = alert
  return (
    <InNoticeStack>
      <div ref={box} style={{ display: 'contents' }}>
        <NoticeBar severity={severity} onClose={() => setAlert(null)}>
          {text}
          {settingsTab && (
            <PhysicalButton
              size="sm"
              onClick={() => {
                setAlert(null)
                onOpenSettings(settingsTab)
              }}
            >
              {t('nav.settings')}
            </PhysicalButton>
          )}
        </NoticeBar>
      </div>
    </InNoticeStack>
  )
}
