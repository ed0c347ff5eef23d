import { Modal, TextInput } from '@mantine/core'
import type { KeyboardEvent } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import type { Answer } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { ConfirmDialog } from '../ui/confirm-dialog.tsx'
import { useNotify } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { useExclusive } from '../ui/use-exclusive.ts'
import { useFocusBefore } from '../ui/use-focus-return.ts'
import { useKeptOpen } from '../ui/use-kept-open.ts'
import { clearMeetingDrafts, defaultDraftStorage } from './drafts.ts'
import type { MeetingListStore } from './meeting-list-store.ts'
import classes from './meetings.module.css'
import { useTitleDraft } from './use-title-draft.ts'

interface RenameMeetingDialogProps {
  item: MeetingSessionListItem
  list: MeetingListStore
  onClose: () => void
}

export function RenameMeetingDialog({ item, list, onClose }: RenameMeetingDialogProps) {
  const { t } = useI18n()
  const { id: sessionId, title } = item
  const rename = (wanted: string) => list.rename(sessionId, wanted)
  const { text, write, isBusy, submitRename } = useTitleDraft({ title, rename, onClose })
  const { onInput, closeOnClickOutside } = useKeptOpen()
  useFocusBefore()

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !isImeComposingEvent(event)) submitRename()
  }
  return (
    <Modal
      opened
      onClose={onClose}
      size="sm"
      withCloseButton={false}
      onInput={onInput}
      closeOnClickOutside={closeOnClickOutside && !isBusy}
      closeOnEscape={!isBusy}
      title={t('meetings.renameDialog.title')}
    >
      <TextInput
        data-autofocus
        label={t('meetings.renameDialog.label')}
        value={text}
        onChange={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <div className={classes.dialogButtons}>
        <PhysicalButton disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </PhysicalButton>
        <PhysicalButton tone="accent" disabled={isBusy || !text.trim()} onClick={submitRename}>
          {t('common.save')}
        </PhysicalButton>
      </div>
    </Modal>
  )
}

interface DeleteMeetingDialogProps {
  id: string
  title: string | null
  remove: (id: string) => Promise<Answer<unknown>>
  onClose: () => void
  onDeleted: () => void
}

export function DeleteMeetingDialog({ id, title, remove, onClose, onDeleted }: DeleteMeetingDialogProps) {
  const { t } = useI18n()
  const notify = useNotify()
  const { isBusy, exclusively } = useExclusive()
  const confirmDelete = () =>
    exclusively(async () => {
      const answer = await remove(id)
      if (answer.success) {
        clearMeetingDrafts(defaultDraftStorage(), id)
        onDeleted()
      } else {
        notify({ message: t('meetings.deleteFailed', { message: errorText(answer.error, t) }), severity: 'error' })
      }
    })
  return (
    <ConfirmDialog
      open
      title={t('meetings.delete.title', { title: title || t('meeting.untitled') })}
      body={t('meetings.delete.body')}
      confirmLabel={t('common.delete')}
      destructive
      busy={isBusy}
      onConfirm={() => void confirmDelete()}
      onClose={onClose}
    />
  )
}
