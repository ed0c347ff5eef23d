import { IconEye, IconEyeOff } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { STTConnectionTestResult } from '../../shared/speech/types.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { KeyringNote } from './keyring-note.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowText, SettingRow } from './setting-rows.tsx'
import type { SpeechProvider } from './use-speech-provider.ts'

/** How the vendors' keys begin, so that a wrong one is noticed when it is pasted. */
const KEY_PLACEHOLDERS: Record<string, string> = { openai: 'sk-…', groq: 'gsk_…' }

/** It has no address but the one that the user enters. */
export const OWN_SERVER = 'custom'

export function CloudProviderRow({ provider }: { provider: SpeechProvider }) {
  const { t } = useI18n()
  const [showsKey, setShowsKey] = useState(false)
  const { active, meta, config, edit, isTesting, test, testResult } = provider
  const usesAccount = active === 'vyra-cloud'
  const keyDescription =
    active === OWN_SERVER ? t('settings.stt.apiKey.own') : t('settings.stt.apiKey.desc', { name: meta?.name ?? active })
  const [hasService, setHasService] = useState(true)
  useEffect(() => {
    if (usesAccount) whenAnswered(desktopApi.cloudSync.getState(), ({ configured }) => setHasService(configured))
  }, [usesAccount])
  return (
    <SettingRow
      label={t(usesAccount ? 'settings.stt.account' : 'settings.stt.apiKey')}
      description={
        usesAccount ? t(hasService ? 'settings.stt.account.desc' : 'onboarding.auth.noServer') : keyDescription
      }
      control={(labelId) => (
        <>
          {!usesAccount && (
            <RowText
              labelId={labelId}
              type={showsKey ? 'text' : 'password'}
              disabled={!config}
              value={config?.apiKey ?? ''}
              placeholder={KEY_PLACEHOLDERS[active] ?? t('settings.stt.apiKeyPlaceholder')}
              onChange={(apiKey) => edit({ apiKey })}
              rightSection={
                <IconButton
                  label={t(showsKey ? 'settings.stt.hideKey' : 'settings.stt.showKey')}
                  onClick={() => setShowsKey((before) => !before)}
                >
                  {showsKey ? <IconEyeOff size={16} /> : <IconEye size={16} />}
                </IconButton>
              }
            />
          )}
          <PhysicalButton busy={isTesting} disabled={!config || (usesAccount && !hasService)} onClick={test}>
            {t(isTesting ? 'settings.stt.testing' : 'settings.stt.testConnection')}
          </PhysicalButton>
        </>
      )}
    >
      {testResult && <TestAnswer result={testResult} />}
      {!usesAccount && config?.apiKey && <KeyringNote />}
    </SettingRow>
  )
}

export function AddressRow({ provider: { active, meta, config, edit } }: { provider: SpeechProvider }) {
  const { t } = useI18n()
  return (
    <SettingRow
      label={t('settings.stt.baseUrl')}
      description={
        active === OWN_SERVER
          ? t('settings.stt.baseUrl.own', { address: meta?.defaultBaseUrl ?? '' })
          : t('settings.stt.baseUrl.desc')
      }
      control={(labelId) => (
        <RowText
          labelId={labelId}
          disabled={!config}
          value={config?.baseUrl ?? ''}
          placeholder={active === OWN_SERVER ? undefined : meta?.defaultBaseUrl}
          onChange={(baseUrl) => edit({ baseUrl })}
        />
      )}
    />
  )
}

function TestAnswer({ result: { success, latencyMs, reason } }: { result: STTConnectionTestResult }) {
  const { t } = useI18n()
  if (success) return <SettingNote tone="success">{t('settings.stt.testPassed', { ms: latencyMs })}</SettingNote>
  const text = reason
    ? joinSentences(t('settings.stt.testFailed'), errorText({ reason }, t))
    : t('settings.stt.testIncomplete')
  return <SettingNote tone="danger">{text}</SettingNote>
}
