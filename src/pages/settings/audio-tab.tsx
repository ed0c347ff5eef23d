import type { ConfigValues } from '../../shared/settings/config.ts'
import type { AudioDeviceInfo } from '../../shared/speech/types.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { CaptionSettings } from './caption-settings.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowSelect, SettingRow, SettingsSection } from './setting-rows.tsx'
import classes from './settings.module.css'
import type { UpdateConfig, useMicrophoneTest } from './use-settings-data.ts'

const LOUD_LEVEL = 0.7

function clampMicMeterPercent(level: number): number {
  return Number.isFinite(level) ? Math.min(100, Math.max(0, Math.round(level * 100))) : 0
}

interface AudioSettingsTabProps {
  config: ConfigValues
  devices: readonly AudioDeviceInfo[]
  selectedDeviceId: string
  onSelectDevice: (deviceId: string) => void
  microphone: ReturnType<typeof useMicrophoneTest>
  onUpdateConfig: UpdateConfig
}

export function AudioSettingsTab(props: AudioSettingsTabProps) {
  const { config, devices, selectedDeviceId, onSelectDevice, microphone, onUpdateConfig } = props
  const { t } = useI18n()
  const percent = clampMicMeterPercent(microphone.level)
  // The system may list its default device twice, and the chosen one not while it is unplugged.
  const listed = [...devices, { deviceId: selectedDeviceId, label: selectedDeviceId, isDefault: false }]
  const choices = listed.filter(({ deviceId }, index) => listed.findIndex((d) => d.deviceId === deviceId) === index)
  const nameOf = (deviceId: string, label: string, isDefault: boolean) => {
    if (deviceId === 'default') return t('meetings.defaultMic')
    return isDefault ? `${label} ${t('settings.deviceDefault')}` : label
  }
  return (
    <>
      <SettingsSection title={t('settings.microphone')}>
        <SettingRow
          label={t('settings.inputDevice')}
          control={(labelId) => (
            <RowSelect
              labelId={labelId}
              value={selectedDeviceId}
              data={choices.map(({ deviceId, label, isDefault }) => ({
                value: deviceId,
                label: nameOf(deviceId, label, isDefault),
              }))}
              onChange={onSelectDevice}
            />
          )}
        />
        <SettingRow
          label={t('settings.micTest')}
          description={t('settings.micTest.desc')}
          control={() => (
            <PhysicalButton onClick={microphone.toggle}>
              {t(microphone.isTesting ? 'common.stop' : 'common.test')}
            </PhysicalButton>
          )}
        >
          {/* biome-ignore lint/a11y/useSemanticElements: the element of that name can't be styled like this */}
          <div
            role="meter"
            aria-label={t('settings.micTest.level')}
            aria-valuemin={0}
            aria-valuemax={100}
            aria-valuenow={percent}
            className={classes.meter}
          >
            <div
              className={classes.meterLevel}
              data-loud={microphone.level > LOUD_LEVEL || undefined}
              style={{ width: `${percent}%` }}
            />
          </div>
          {microphone.hasFailed && <SettingNote tone="danger">{t('settings.micTest.failed')}</SettingNote>}
        </SettingRow>
      </SettingsSection>
      <CaptionSettings config={config} onUpdateConfig={onUpdateConfig} />
      <SettingsSection title={t('settings.textInsert')}>
        <SettingRow
          label={t('settings.insertMethod')}
          description={config.insertMethod === 'keyboard' ? t('settings.insertKeyboardHint') : undefined}
          control={(labelId) => (
            <RowSelect
              labelId={labelId}
              value={config.insertMethod}
              data={[
                { value: 'clipboard', label: t('settings.insertClipboard') },
                { value: 'keyboard', label: t('settings.insertKeyboard') },
              ]}
              onChange={(value) => onUpdateConfig('insertMethod', value as 'clipboard' | 'keyboard')}
            />
          )}
        />
      </SettingsSection>
    </>
  )
}
