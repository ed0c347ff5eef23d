import { Group, Modal } from '@mantine/core'
import type { ReactNode } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import classes from './page.module.css'
import { PhysicalButton } from './physical-button.tsx'

interface ConfirmDialogProps {
  open: boolean
  title: string
  body?: ReactNode
  confirmLabel: string
  destructive?: boolean
  busy?: boolean
  onConfirm: () => void
  onClose: () => void
}

/** The standard question before a weighty step. The caller closes it by setting `open`. */
export function ConfirmDialog({
  open,
  title,
  body,
  confirmLabel,
  destructive = false,
  busy = false,
  onConfirm,
  onClose,
}: ConfirmDialogProps) {
  const { t } = useI18n()
  return (
    <Modal
      opened={open}
      onClose={onClose}
      size="sm"
      withCloseButton={false}
      closeOnClickOutside={!busy}
      closeOnEscape={!busy}
      id="confirm-dialog"
      title={title}
    >
      {body && (
        <div id="confirm-dialog-body" className={classes.dialogBody}>
          {body}
        </div>
      )}
      <Group justify="flex-end" gap={8} mt={24}>
        <PhysicalButton data-autofocus={destructive || undefined} onClick={onClose} disabled={busy}>
          {t('common.cancel')}
        </PhysicalButton>
        <PhysicalButton
          tone={destructive ? 'destructive' : 'accent'}
          data-autofocus={!destructive || undefined}
          onClick={onConfirm}
          disabled={busy}
        >
          {confirmLabel}
        </PhysicalButton>
      </Group>
    </Modal>
  )
}
