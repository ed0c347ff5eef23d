import { useEffect, useState } from 'react'
import type { CaptionAudioSource } from '../../shared/captions/captions.ts'
import type { ConfigValues } from '../../shared/settings/config.ts'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { RowSelect, SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import type { UpdateConfig } from './use-settings-data.ts'

const SAME_AS_DICTATION = '__same__'

interface CaptionModelSelectProps {
  /** Null: captions use the dictation model. */
  value: string | null | undefined
  models: readonly Pick<WhisperModelInfo, 'id' | 'name'>[]
  onChange: (modelId: string | null) => void
}

export function CaptionModelSelect({ value, models, onChange }: CaptionModelSelectProps) {
  const { t } = useI18n()
  return (
    <SettingRow
      label={t('settings.captionModel')}
      description={t('settings.captionModel.desc')}
      control={(labelId) => (
        <RowSelect
          labelId={labelId}
          value={value ?? SAME_AS_DICTATION}
          data={[
            { value: SAME_AS_DICTATION, label: t('settings.captionModel.same') },
            ...models.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(id) => onChange(id === SAME_AS_DICTATION ? null : id)}
        />
      )}
    />
  )
}

interface CaptionSettingsProps {
  config: ConfigValues
  onUpdateConfig: UpdateConfig
}

export function CaptionSettings({ config, onUpdateConfig }: CaptionSettingsProps) {
  const { t } = useI18n()
  const [models, setModels] = useState<readonly WhisperModelInfo[]>([])
  useEffect(() => whenAnswered(desktopApi.stt.getModels(), setModels), [])
  const sources: CaptionAudioSource[] = ['mic', 'system', 'both']
  const chooseSource = (audioSource: CaptionAudioSource) => {
    onUpdateConfig('captionAudioSource', audioSource)
    desktopApi.caption.setConfig({ audioSource }).catch(() => undefined)
  }
  return (
    <SettingsSection title={t('settings.caption')}>
      <SettingRow
        label={t('settings.captionSource')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            value={config.captionAudioSource}
            data={sources.map((value) => ({ value, label: t(`settings.captionSource.${value}`) }))}
            onChange={(value) => chooseSource(value as CaptionAudioSource)}
          />
        )}
      />
      <CaptionModelSelect
        value={config.captionSttModelId}
        models={models.filter(({ downloaded }) => downloaded)}
        onChange={(id) => onUpdateConfig('captionSttModelId', id)}
      />
      <SwitchRow
        label={t('settings.captionRefine')}
        description={t('settings.captionRefine.desc')}
        checked={config.captionRefineEnabled}
        onChange={(value) => onUpdateConfig('captionRefineEnabled', value)}
      />
    </SettingsSection>
  )
}
