import { Group, Modal, type ModalProps } from '@mantine/core'
import type { FormEvent, ReactNode } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { useFocusBefore } from '../ui/use-focus-return.ts'
import { useKeptOpen } from '../ui/use-kept-open.ts'
import classes from './tools.module.css'

interface EditDialogProps extends Pick<ModalProps, 'size'> {
  title: string
  canSave: boolean
  /** Why the last try to save failed. */
  error?: string | null
  save: () => Promise<void>
  onClose: () => void
  /** The fields. */
  children: ReactNode
}

/** In a small window the error would push them out of the dialog. */
function keepButtonsInSight(error: HTMLElement | null): void {
  error?.nextElementSibling?.scrollIntoView({ block: 'nearest' })
}

/** The form for one entry of a list; it exists only while it is open. */
export function EditDialog({ title, size, canSave, error, save, onClose, children }: EditDialogProps) {
  const { t } = useI18n()
  const { isBusy, exclusively } = useExclusive()
  const keptOpen = useKeptOpen()
  useFocusBefore()
  const onSubmit = (event: FormEvent) => {
    event.preventDefault()
    if (canSave) void exclusively(save)
  }
  return (
    <Modal
      opened
      onClose={onClose}
      size={size}
      title={title}
      closeButtonProps={{ 'aria-label': t('common.close') }}
      {...keptOpen}
    >
      <form onSubmit={onSubmit} className={classes.dialogFields}>
        {children}
        {error && (
          <p ref={keepButtonsInSight} role="alert" className={classes.formError}>
            {error}
          </p>
        )}
        <Group justify="flex-end" gap={8} mt={8}>
          <PhysicalButton onClick={onClose}>{t('common.cancel')}</PhysicalButton>
          <PhysicalButton type="submit" tone="accent" busy={isBusy} disabled={!canSave}>
            {t(isBusy ? 'common.saving' : 'common.save')}
          </PhysicalButton>
        </Group>
      </form>
    </Modal>
  )
}
