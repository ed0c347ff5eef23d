import { IconTrash } from '@tabler/icons-react'
import { useEffect, useRef, useState } from 'react'
import type { MeetingDocument, MeetingDocumentFormat } from '../../../shared/meetings/documents.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { useExclusive } from '../../ui/use-exclusive.ts'
import type { CitationHandler } from './citations.tsx'
import classes from './detail.module.css'
import { ExportMenu } from './export-menu.tsx'
import { MarkdownEditor } from './markdown-editor.tsx'

interface DocumentTabProps {
  document: MeetingDocument
  displayTitle: string
  onContentChange: (content: string) => void
  onCitationClick: CitationHandler
  onLeave: () => void
  onExport: (format: MeetingDocumentFormat) => void
  onDelete: () => Promise<void>
}

export function DocumentTab(props: DocumentTabProps) {
  const { document, displayTitle, onContentChange, onCitationClick, onLeave, onExport, onDelete } = props
  const { t } = useI18n()
  const [isConfirming, setIsConfirming] = useState(false)
  const { isBusy, exclusively } = useExclusive()
  const latestLeave = useRef(onLeave)
  latestLeave.current = onLeave
  useEffect(() => () => latestLeave.current(), [])

  const confirm = () => exclusively(onDelete).finally(() => setIsConfirming(false))
  return (
    <>
      <MarkdownEditor content={document.content} onChange={onContentChange} onCitationClick={onCitationClick} />
      <div className={classes.documentFoot}>
        <ExportMenu onExport={onExport} />
        <PhysicalButton
          size="sm"
          tone="danger"
          leftSection={<IconTrash size={15} />}
          onClick={() => setIsConfirming(true)}
        >
          {t('common.delete')}
        </PhysicalButton>
      </div>
      <ConfirmDialog
        open={isConfirming}
        title={t('meetings.doc.delete.title', { title: displayTitle })}
        body={t('meetings.doc.delete.body')}
        confirmLabel={t('common.delete')}
        destructive
        busy={isBusy}
        onConfirm={() => void confirm()}
        onClose={() => setIsConfirming(false)}
      />
    </>
  )
}
