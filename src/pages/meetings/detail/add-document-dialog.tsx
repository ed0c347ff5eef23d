import { Modal, Progress, Textarea, TextInput } from '@mantine/core'
import { useState } from 'react'
import type { DocumentRequest, MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { useKeptOpen } from '../../ui/use-kept-open.ts'
import dialog from '../meetings.module.css'
import classes from './detail.module.css'

interface AddDocumentDialogProps {
  open: boolean
  onClose: () => void
  onGenerate: (request: Omit<DocumentRequest, 'sessionId'>) => void
  templates: readonly MeetingDocTemplate[]
  generating: boolean
}

export function AddDocumentDialog(props: AddDocumentDialogProps) {
  const { open, onClose, onGenerate, templates, generating } = props
  const { t } = useI18n()
  const keptOpen = useKeptOpen()
  const [selectedId, select] = useState('')
  const [customTitle, setCustomTitle] = useState('')
  const [customPrompt, setCustomPrompt] = useState('')
  const isCustom = templates.find(({ id }) => id === selectedId)?.templateType === 'custom'

  const close = () => {
    if (generating) return
    select('')
    setCustomTitle('')
    setCustomPrompt('')
    onClose()
  }
  const generate = () => {
    if (!selectedId || generating) return
    const prompt = isCustom && customPrompt.trim()
    const title = isCustom && customTitle.trim()
    onGenerate({
      templateId: selectedId,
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
            aria-pressed={id === selectedId}
            disabled={generating}
            onClick={() => select(id)}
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
            value={customTitle}
            disabled={generating}
            onChange={(event) => setCustomTitle(event.currentTarget.value)}
          />
          <Textarea
            mt={12}
            rows={3}
            label={t('meeting.customPrompt')}
            placeholder={t('meeting.templatePrompt')}
            value={customPrompt}
            disabled={generating}
            onChange={(event) => setCustomPrompt(event.currentTarget.value)}
          />
        </>
      )}
      <div className={dialog.dialogButtons}>
        <PhysicalButton disabled={generating} onClick={close}>
          {t('common.cancel')}
        </PhysicalButton>
        <PhysicalButton tone="accent" disabled={!selectedId || generating} onClick={generate}>
          {t(generating ? 'meeting.generating' : 'meeting.generate')}
        </PhysicalButton>
      </div>
    </Modal>
  )
}
