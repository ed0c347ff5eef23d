import { Loader } from '@mantine/core'
import { useEffect, useState } from 'react'
import type { ConfigValues } from '../../shared/settings/config.ts'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { unitText } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useTellFailure } from '../ui/use-tell-failure.ts'
import { CaptionModelSelect } from './caption-settings.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowSelect, SettingRow } from './setting-rows.tsx'
import { SpeechModelDownload, toMegabytes } from './speech-model-download.tsx'
import { isImprovement } from './use-better-speech-model.ts'
import type { UpdateConfig } from './use-settings-data.ts'
import { type InstalledComponent, useSpeechEngine } from './use-speech-engine.ts'

interface LocalEngineRowsProps {
  config: ConfigValues
  updateConfig: UpdateConfig
}

export function LocalEngineRows({ config, updateConfig }: LocalEngineRowsProps) {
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
    `${name} · ${unitText(toMegabytes(sizeBytes), 'megabyte', locale)} · ${t(downloaded ? 'settings.stt.modelInstalled' : 'settings.stt.modelNotDownloaded')}`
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
    ? t('settings.stt.runtime.installed', { size: toMegabytes(sizeBytes).toLocaleString(locale) })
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
