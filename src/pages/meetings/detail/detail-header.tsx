import { TextInput } from '@mantine/core'
import { IconArrowLeft, IconCheck, IconPencil, IconX } from '@tabler/icons-react'
import { type KeyboardEvent, useState } from 'react'
import type { MeetingSessionDetail } from '../../../shared/meetings/meetings.ts'
import { storedFailureText } from '../../../shared/meetings/stored-failures.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { isImeComposingEvent } from '../../ui/typing-target.ts'
import { MeetingFacts, MeetingStatusBadge } from '../meeting-facts.tsx'
import { useTitleDraft } from '../use-title-draft.ts'
import classes from './detail.module.css'

interface DetailHeaderProps {
  detail: MeetingSessionDetail
  onBack: () => void
  onRenamed: (title: string) => void
}

export function DetailHeader({ detail, onBack, onRenamed }: DetailHeaderProps) {
  const { t } = useI18n()
  const [isEditing, setIsEditing] = useState(false)
  const failure = detail.status === 'error' && storedFailureText(detail.errorMessage, t)
  return (
    <header>
      <PhysicalButton
        size="sm"
        tone="ghost"
        className={classes.back}
        leftSection={<IconArrowLeft size={16} />}
        onClick={onBack}
      >
        {t('meetings.detail.back')}
      </PhysicalButton>
      {isEditing ? (
        <TitleEditor
          sessionId={detail.id}
          title={detail.title}
          onRenamed={onRenamed}
          onClose={() => setIsEditing(false)}
        />
      ) : (
        <div className={classes.titleRow}>
          <PhosphorText variant="title" component="h1" className={classes.title}>
            {detail.title || t('meeting.untitled')}
          </PhosphorText>
          <IconButton label={t('meeting.editTitle')} onClick={() => setIsEditing(true)}>
            <IconPencil size={16} />
          </IconButton>
        </div>
      )}
      <div className={classes.meta}>
        <MeetingFacts {...detail} />
        <MeetingStatusBadge status={detail.status} />
      </div>
      {failure && <p className={classes.error}>{failure}</p>}
    </header>
  )
}

interface TitleEditorProps {
  sessionId: string
  title: string | null
  onRenamed: (title: string) => void
  onClose: () => void
}

function TitleEditor({ sessionId, title: before, onRenamed, onClose }: TitleEditorProps) {
  const { t } = useI18n()
  const rename = async (title: string) => {
    const answer = await answerOf(desktopApi.meetingMode.updateTitle({ sessionId, title }))
    if (answer.success) onRenamed(title)
    return answer
  }
  const { text, write, submitRename } = useTitleDraft({ title: before, rename, onClose })
  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposingEvent(event)) return
    if (event.key === 'Enter') submitRename()
    if (event.key === 'Escape') onClose()
  }
  return (
    <div className={classes.titleRow}>
      <TextInput
        ref={focusFirst}
        aria-label={t('meetings.renameDialog.label')}
        className={classes.titleField}
        value={text}
        onChange={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {text.trim() && (
        <IconButton label={t('common.save')} onClick={submitRename}>
          <IconCheck size={17} />
        </IconButton>
      )}
      <IconButton label={t('common.cancel')} onClick={onClose}>
        <IconX size={17} />
      </IconButton>
    </div>
  )
}

function focusFirst(field: HTMLInputElement | null): void {
  field?.focus()
  field?.select()
}
