import { Modal } from '@mantine/core'
import { openSettings } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './meetings.module.css'

interface EnglishOnlyDialogProps {
  opened: boolean
  onClose: () => void
  onRecord: () => void
}

/** Before a meeting that would be written down without the speech model. */
export function EnglishOnlyDialog({ opened, onClose, onRecord }: EnglishOnlyDialogProps) {
  const { t } = useI18n()
  const getModel = () => {
    onClose()
    openSettings('stt')
  }
  return (
    <Modal opened={opened} onClose={onClose} centered withCloseButton={false} title={t('meetings.englishOnly.title')}>
      {t('meetings.englishOnly.message')}
      <div className={classes.dialogButtons}>
        <PhysicalButton onClick={onClose}>{t('common.cancel')}</PhysicalButton>
        <PhysicalButton onClick={onRecord}>{t('meetings.englishOnly.start')}</PhysicalButton>
        <PhysicalButton tone="accent" data-autofocus onClick={getModel}>
          {t('meetings.englishOnly.getModel')}
        </PhysicalButton>
      </div>
    </Modal>
  )
}
