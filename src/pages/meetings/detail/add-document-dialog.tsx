import { Modal, Progress, Textarea, TextInput } from '@mantine/core'
import type { DocumentRequest, MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { useKeptOpen } from '../../ui/use-kept-open.ts'
import { fieldStorageKey } from '../drafts.ts'
import dialog from '../meetings.module.css'
import { useDraft } from '../use-draft.ts'
import classes from './detail.module.css'

interface AddDocumentDialogProps {
  sessionId: string
  open: boolean
  onClose: () => void
  onGenerate: (request: Omit<DocumentRequest, 'sessionId'>) => void
  templates: readonly MeetingDocTemplate[]
  generating: boolean
}

export function AddDocumentDialog(props: AddDocumentDialogProps) {
  const { sessionId, open, onClose, onGenerate, templates, generating } = props
  const { t } = useI18n()
  const keptOpen = useKeptOpen()
  const selected = useDraft(fieldStorageKey('documentTemplate', sessionId))
  const customTitle = useDraft(fieldStorageKey('documentTitle', sessionId))
  const customPrompt = useDraft(fieldStorageKey('documentPrompt', sessionId))
  const isCustom = templates.find(({ id }) => id === selected.text)?.templateType === 'custom'

  const close = () => {
    if (generating) return
    selected.write('')
    customTitle.write('')
    customPrompt.write('')
    onClose()
  }
  const generate = () => {
    if (!selected.text || generating) return
    const prompt = isCustom && customPrompt.text.trim()
    const title = isCustom && customTitle.text.trim()
    onGenerate({
      templateId: selected.text,
      ...(prompt && { customPrompt: prompt }),
      ...(title && { customTitle: title }),
    })
  }
  return (
    <Modal opened={open} onClose={close} withCloseButton={false} title={t('meeting.selectTemplate')} {...keptOpen}>
      {generating && (
        <div role="status" className={classes.generating}>
          <Progress value={100} striped animated size={3} aria-hidden />
          {t('meeting.generating')}
        </div>
      )}
      <div className={classes.templates}>
        {templates.map(({ id, name, description, isBuiltin }) => (
          <button
            key={id}
            type="button"
            className={classes.template}
            aria-pressed={id === selected.text}
            disabled={generating}
            onClick={() => selected.write(id)}
          >
            <strong>{isBuiltin ? t(`meetings.template.${id}` as TextKey) : name}</strong>
            <span>{isBuiltin ? t(`meetings.template.${id}.desc` as TextKey) : description}</span>
          </button>
        ))}
      </div>
      {isCustom && (
        <>
          <TextInput
            mt={16}
            label={t('meeting.templateName')}
            value={customTitle.text}
            disabled={generating}
            onChange={(event) => customTitle.write(event.currentTarget.value)}
          />
          <Textarea
            mt={12}
            rows={3}
            label={t('meeting.customPrompt')}
            placeholder={t('meeting.templatePrompt')}
            value={customPrompt.text}
            disabled={generating}
            onChange={(event) => customPrompt.write(event.currentTarget.value)}
          />
        </>
      )}
      <div className={dialog.dialogButtons}>
        <PhysicalButton disabled={generating} onClick={close}>
          {t('common.cancel')}
        </PhysicalButton>
        <PhysicalButton tone="accent" disabled={!selected.text || generating} onClick={generate}>
          {t(generating ? 'meeting.generating' : 'meeting.generate')}
        </PhysicalButton>
      </div>
    </Modal>
  )
}
