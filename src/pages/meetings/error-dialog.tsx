import { Modal } from '@mantine/core'
import { IconAlertCircle, IconMicrophone, IconRefresh, IconSettings } from '@tabler/icons-react'
import type { Recovery } from '../../shared/errors/error-presentation.ts'
import { openSettings } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { buildMeetingErrorInfo, forceRestartLabel, type MeetingFailure } from './error-info.ts'
import classes from './meetings.module.css'

interface MeetingErrorDialogProps {
  failure: MeetingFailure | null
  onClose: () => void
  onForceRestart: () => void
}

export function MeetingErrorDialog({ failure, onClose, onForceRestart }: MeetingErrorDialogProps) {
  const { t } = useI18n()
  if (!failure) return null
  const info = buildMeetingErrorInfo(failure, t)

  const recoveryButton = (recovery: Recovery) => {
    if (recovery.kind === 'forceRestart') {
      const restart = () => {
        onClose()
        onForceRestart()
      }
      return (
        <PhysicalButton key="restart" tone="accent" leftSection={<IconRefresh size={16} />} onClick={restart}>
          {forceRestartLabel(info.category, t)}
        </PhysicalButton>
      )
    }
    const isAudio = recovery.tab === 'audio'
    const open = () => {
      onClose()
      openSettings(recovery.tab)
    }
    return (
      <PhysicalButton
        key={recovery.tab}
        leftSection={isAudio ? <IconMicrophone size={16} /> : <IconSettings size={16} />}
        onClick={open}
      >
        {t(isAudio ? 'meetings.error.openAudioSettings' : 'meetings.error.openSttSettings')}
      </PhysicalButton>
    )
  }

  return (
    <Modal
      opened
      onClose={onClose}
      size="lg"
      withCloseButton={false}
      id="meeting-error"
      title={
        <span className={classes.errorTitle}>
          <IconAlertCircle size={20} aria-hidden="true" />
          {info.title}
        </span>
      }
    >
      <div id="meeting-error-body" className={classes.errorMessage}>
        {info.message}
        <code>{info.code}</code>
      </div>
      <dl className={classes.errorHelp}>
        {info.reason && (
          <>
            <dt>{t('meetings.error.reason')}</dt>
            <dd>{info.reason}</dd>
          </>
        )}
        <dt>{t('meetings.error.fix')}</dt>
        <dd>{info.suggestion}</dd>
      </dl>
      <div className={classes.dialogButtons}>
        <PhysicalButton onClick={onClose}>{t('common.close')}</PhysicalButton>
        {info.recoveries.map(recoveryButton)}
      </div>
    </Modal>
  )
}
