import { Loader } from '@mantine/core'
import { IconEye, IconEyeOff } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { ConfigValues } from '../../shared/settings/config.ts'
import type { STTConnectionTestResult, WhisperModelInfo } from '../../shared/speech/types.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { unitText } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useTellFailure } from '../ui/use-tell-failure.ts'
import { CaptionModelSelect } from './caption-settings.tsx'
import { CodexOAuthGuideModal } from './key-guide.tsx'
import { KeyringNote } from './keyring-note.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowSelect, RowSuggestions, RowText, SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import { megabytesText, SpeechModelDownload } from './speech-model-download.tsx'
import { isImprovement } from './use-missing-speech-model.ts'
import type { UpdateConfig } from './use-settings-data.ts'
import { type InstalledComponent, useSpeechEngine } from './use-speech-engine.ts'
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
/** How the vendors' keys begin, so that a wrong one is noticed when it is pasted. */
const KEY_PLACEHOLDERS: Record<string, string> = { openai: 'sk-…', groq: 'gsk_…' }

/** It has no address but the one that the user enters. */
const OWN_SERVER = 'custom'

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

function CloudProviderRow({ provider }: { provider: SpeechProvider }) {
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

function AddressRow({ provider: { active, meta, config, edit } }: { provider: SpeechProvider }) {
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

function LocalEngineRows({ config, updateConfig }: STTTabProps) {
  const { t, locale } = useI18n()
  const tellFailure = useTellFailure()
  const engine = useSpeechEngine()
  const [hears, setHears] = useState(false)
  useEffect(() => whenAnswered(desktopApi.stt.hearsWithoutModel(), setHears), [])
  const selectedId = config.sttModelId
  const selected = engine.models.find(({ id }) => id === selectedId)
  const isMissing = selected?.downloaded === false
  const chooseModel = (modelId: string) => {
    updateConfig('sttModelId', modelId)
    desktopApi.stt.setModel({ modelId }).then(
      // There may be too little memory for it.
      (answer) => !answer.success && tellFailure(answer.error),
      () => undefined,
    )
  }
  const describe = ({ name, sizeBytes, downloaded }: WhisperModelInfo) =>
    `${name} · ${unitText(Math.round(sizeBytes / 1_000_000), 'megabyte', locale)} · ${t(downloaded ? 'settings.stt.modelInstalled' : 'settings.stt.modelNotDownloaded')}`
  return (
    <>
      <SettingRow
        label={t('settings.whisperModel')}
        description={hears && isMissing && isImprovement(selected) && t('settings.stt.modelNotNeeded')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            value={selectedId}
            data={engine.models.map((model) => ({ value: model.id, label: describe(model) }))}
            onChange={chooseModel}
          />
        )}
      >
        {engine.isMissing ? (
          <SettingNote tone="danger">{t('zared.error.engineMissing')}</SettingNote>
        ) : (
          isMissing && <SpeechModelDownload model={selected} engine={engine} hears={hears} />
        )}
      </SettingRow>
      <CaptionModelSelect
        value={config.captionSttModelId}
        models={engine.models.filter(({ downloaded }) => downloaded)}
        onChange={(id) => updateConfig('captionSttModelId', id)}
      />

      {engine.components
        .filter(({ source }) => source === 'feed')
        .map((status) => (
          <ComponentRow key={status.component} status={status} engine={engine} />
        ))}
    </>
  )
}

function ComponentRow({ status, engine }: { status: InstalledComponent; engine: ReturnType<typeof useSpeechEngine> }) {
  const { t, locale } = useI18n()
  const { component, installed, sizeBytes } = status
  const running = engine.install?.id === component ? engine.install : null
  const progress = running && t('settings.stt.downloading', { percent: running.percent })
  const state = installed
    ? t('settings.stt.runtime.installed', { size: megabytesText(sizeBytes, locale) })
    : t('settings.stt.runtime.missing')
  return (
    <SettingRow
      label={t(`settings.stt.runtime.${component === 'sidecar' ? 'sidecar' : 'ffmpeg'}`)}
      description={progress ?? state}
      control={() =>
        progress ? (
          <Loader size={18} aria-label={progress} />
        ) : (
          <PhysicalButton onClick={() => engine.installComponent(component)}>
            {t(installed ? 'settings.stt.runtime.reinstall' : 'settings.stt.runtime.install')}
          </PhysicalButton>
        )
      }
    >
      {!progress && engine.installError?.component === component && (
        <SettingNote tone="danger">{engine.installError.message}</SettingNote>
      )}
    </SettingRow>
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
                    data={provider.models}
                    onDropdownOpen={provider.askForModels}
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

function TestAnswer({ result: { success, latencyMs, reason } }: { result: STTConnectionTestResult }) {
  const { t } = useI18n()
  if (success) return <SettingNote tone="success">{t('settings.stt.testPassed', { ms: latencyMs })}</SettingNote>
  const text = reason
    ? joinSentences(t('settings.stt.testFailed'), errorText({ reason }, t))
    : t('settings.stt.testIncomplete')
  return <SettingNote tone="danger">{text}</SettingNote>
}
