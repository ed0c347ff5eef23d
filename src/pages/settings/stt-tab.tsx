import { useState } from 'react'
import type { ConfigValues } from '../../shared/settings/config.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { CodexOAuthGuideModal } from './key-guide.tsx'
import { RowSelect, RowSuggestions, SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import { LocalEngineRows } from './speech-engine-rows.tsx'
import { AddressRow, CloudProviderRow, OWN_SERVER } from './speech-service-rows.tsx'
import type { UpdateConfig } from './use-settings-data.ts'
import { type SpeechProvider, useSpeechProvider } from './use-speech-provider.ts'

const PROVIDER_DESC_KEYS: Record<string, TextKey> = {
  local: 'settings.stt.provider.local.desc',
  'vyra-cloud': 'settings.stt.provider.vyraCloud.desc',
  openai: 'settings.stt.provider.openai.desc',
  groq: 'settings.stt.provider.groq.desc',
  deepgram: 'settings.stt.provider.deepgram.desc',
  assemblyai: 'settings.stt.provider.assemblyai.desc',
  google: 'settings.stt.provider.google.desc',
  custom: 'settings.stt.provider.custom.desc',
}
const LANGUAGES = ['auto', 'ko', 'en', 'ja', 'zh'] as const

interface STTTabProps {
  config: ConfigValues
  updateConfig: UpdateConfig
}

export function STTTab({ config, updateConfig }: STTTabProps) {
  const { t } = useI18n()
  const provider = useSpeechProvider(config.sttProvider)
  const [isGuideOpen, setIsGuideOpen] = useState(false)
  const chooseProvider = (id: string) => {
    provider.choose(id)
    updateConfig('sttProvider', id as ConfigValues['sttProvider'])
  }
  const chooseLanguage = (language: string) => {
    updateConfig('sttLanguage', language)
    desktopApi.stt.setLanguage({ language }).catch(() => undefined)
  }
  const description = PROVIDER_DESC_KEYS[provider.active]
  return (
    <>
      <SettingsSection
        title={t('settings.stt.engineSection')}
        action={
          <PhysicalButton size="sm" tone="ghost" onClick={() => setIsGuideOpen(true)}>
            {t('settings.stt.openGuide')}
          </PhysicalButton>
        }
      >
        <SettingRow
          label={t('settings.stt.engine')}
          description={description && t(description)}
          control={(labelId) => (
            <RowSelect
              labelId={labelId}
              value={provider.meta ? provider.active : null}
              data={provider.providers.map(({ id, name }) => ({
                value: id,
                label: id === 'local' ? t('meetings.engine.local') : name,
              }))}
              onChange={chooseProvider}
            />
          )}
        />
        {provider.active === 'local' ? (
          <LocalEngineRows config={config} updateConfig={updateConfig} />
        ) : (
          <>
            {provider.active === OWN_SERVER && <AddressRow provider={provider} />}
            <CloudProviderRow key={provider.active} provider={provider} />
          </>
        )}
      </SettingsSection>
      <SettingsSection title={t('settings.stt.languageSection')}>
        <SettingRow
          label={t('settings.sttLanguage')}
          control={(labelId) => (
            <RowSelect
              labelId={labelId}
              value={config.sttLanguage}
              data={LANGUAGES.map((value) => ({ value, label: t(`settings.sttLang.${value}`) }))}
              onChange={chooseLanguage}
            />
          )}
        />
      </SettingsSection>
      <Diarization config={config} updateConfig={updateConfig} />
      <Advanced config={config} updateConfig={updateConfig} provider={provider} />
      <CodexOAuthGuideModal open={isGuideOpen} onClose={() => setIsGuideOpen(false)} />
    </>
  )
}

function Diarization({ config, updateConfig }: STTTabProps) {
  const { t } = useI18n()
  return (
    <SettingsSection title={t('settings.diarization')}>
      <SwitchRow
        label={t('settings.diarization')}
        description={t('settings.diarizationHint')}
        checked={config.diarizationEnabled}
        onChange={(value) => updateConfig('diarizationEnabled', value)}
      />
    </SettingsSection>
  )
}

function Advanced({ config, updateConfig, provider }: STTTabProps & { provider: SpeechProvider }) {
  const { t } = useI18n()
  const [isOpen, setIsOpen] = useState(false)
  const { active, meta, config: record, edit } = provider
  return (
    <SettingsSection
      title={t('settings.stt.advancedSection')}
      description={t('settings.stt.advanced.desc')}
      action={
        <PhysicalButton size="sm" tone="ghost" aria-expanded={isOpen} onClick={() => setIsOpen((before) => !before)}>
          {t(isOpen ? 'settings.stt.advanced.hide' : 'settings.stt.advanced.show')}
        </PhysicalButton>
      }
    >
      {isOpen && (
        <>
          {active !== 'local' && (
            <>
              <SettingRow
                label={t('settings.stt.modelId')}
                description={t('settings.stt.modelId.desc', {
                  model: meta?.defaultModel || t('settings.stt.modelId.auto'),
                })}
                control={(labelId) => (
                  <RowSuggestions
                    labelId={labelId}
                    disabled={!record}
                    value={record?.modelId ?? ''}
                    data={meta?.models ?? []}
                    placeholder={meta?.defaultModel}
                    onChange={(modelId) => edit({ modelId })}
                  />
                )}
              />
              {active !== OWN_SERVER && <AddressRow provider={provider} />}
            </>
          )}
          <SwitchRow
            label={t('settings.sttFallbackToLocal')}
            description={t('settings.sttFallbackToLocalHint')}
            checked={config.sttFallbackToLocal}
            onChange={(value) => updateConfig('sttFallbackToLocal', value)}
          />
        </>
      )}
    </SettingsSection>
  )
}
