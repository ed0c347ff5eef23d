import { Progress } from '@mantine/core'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import {
  describeUpdateStatus,
  primaryUpdateAction,
  progressPercent,
  useAppUpdateStatus,
} from '../updates/update-status.ts'
import { SettingNote } from './setting-note.tsx'
import { SettingRow, SettingsSection } from './setting-rows.tsx'

interface AboutSettingsTabProps {
  appVersion: string | null
  onRestartOnboarding: () => void
}

export function AboutSettingsTab({ appVersion, onRestartOnboarding }: AboutSettingsTabProps) {
  const { t } = useI18n()
  return (
    <>
      <UpdateSection />
      <SettingsSection title={t('settings.about.appName')} description={t('settings.about.summary')}>
        <SettingRow label={t('settings.about.version')} control={() => (appVersion ? `v${appVersion}` : '—')} />
        <SettingRow label={t('settings.about.techStack')} description={t('settings.about.techStackValue')} />
        <SettingRow label={t('settings.about.zaredEngine')} description={t('settings.about.zaredEngineValue')} />
      </SettingsSection>
      <SettingsSection title={t('settings.about.helpSection')}>
        <SettingRow
          label={t('settings.about.restartOnboarding')}
          description={t('settings.about.restartOnboarding.desc')}
          control={() => (
            <PhysicalButton onClick={onRestartOnboarding}>
              {t('settings.about.restartOnboarding.action')}
            </PhysicalButton>
          )}
        />
      </SettingsSection>
    </>
  )
}

function UpdateSection() {
  const { t, formatDate } = useI18n()
  const { status, busy, ...requests } = useAppUpdateStatus()
  const action = status && primaryUpdateAction(status)
  const message = status && describeUpdateStatus(status, t)
  const text = message ? t(message.key, message.params) : t('update.status.checking')
  const lastChecked =
    status?.lastCheckedAt &&
    t('update.lastChecked', { time: formatDate(status.lastCheckedAt, { dateStyle: 'medium', timeStyle: 'short' }) })
  const description = status?.phase === 'disabled' ? undefined : t('update.section.desc')
  return (
    <SettingsSection title={t('update.section')} description={description}>
      <SettingRow
        label={t('update.status.label')}
        description={lastChecked || undefined}
        control={() => (
          <PhysicalButton
            tone={action === 'download' || action === 'install' ? 'accent' : 'glass'}
            busy={busy}
            disabled={!action}
            onClick={() => action && requests[action]()}
          >
            {t(`update.action.${action ?? 'check'}`)}
          </PhysicalButton>
        )}
      >
        <SettingNote tone={message?.tone ?? 'normal'}>{message ? text : '\u00a0'}</SettingNote>
        {status?.phase === 'downloading' && (
          <Progress value={progressPercent(status)} size={6} mt={10} aria-label={text} />
        )}
      </SettingRow>
    </SettingsSection>
  )
}
