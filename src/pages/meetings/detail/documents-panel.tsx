import { IconFileText, IconPlus } from '@tabler/icons-react'
import type { MeetingDocument, MeetingDocumentFormat } from '../../../shared/meetings/documents.ts'
import { useI18n } from '../../texts/i18n.tsx'
import chips from '../../ui/chip.module.css'
import { EmptyStateCard } from '../../ui/empty-state-card.tsx'
import { useNotify } from '../../ui/notices.tsx'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import type { CitationHandler } from './citations.tsx'
import classes from './detail.module.css'
import { DocumentTab } from './document-tab.tsx'
import type { MeetingDocumentsStore } from './documents-store.ts'

function resolveSelectedDocumentId(
  pickedId: string | null,
  documents: readonly Pick<MeetingDocument, 'id'>[],
): string | null {
  return documents.some(({ id }) => id === pickedId) ? pickedId : (documents[0]?.id ?? null)
}

interface DocumentsPanelProps {
  documents: readonly MeetingDocument[]
  store: MeetingDocumentsStore
  pickedId: string | null
  onPick: (documentId: string) => void
  isBusy: boolean
  onNew: () => void
  onCitationClick: CitationHandler
  onExport: (documentId: string, format: MeetingDocumentFormat) => void
}

export function DocumentsPanel(props: DocumentsPanelProps) {
  const { documents, store, pickedId, onPick, isBusy, onNew, onCitationClick, onExport } = props
  const { t } = useI18n()
  const notify = useNotify()
  const selectedId = resolveSelectedDocumentId(pickedId, documents)
  const selected = documents.find(({ id }) => id === selectedId)
  const displayTitle = (document: MeetingDocument) =>
    document.title || t('meetings.doc.untitled', { n: documents.indexOf(document) + 1 })

  if (!selected) {
    return (
      <EmptyStateCard
        icon={<IconFileText />}
        message={t('meetings.doc.empty.title')}
        description={t('meetings.doc.empty.description')}
        action={
          <PhysicalButton leftSection={<IconPlus size={16} />} disabled={isBusy} onClick={onNew}>
            {t('meetings.doc.new')}
          </PhysicalButton>
        }
      />
    )
  }
  const { id } = selected
  const remove = async () => {
    const result = await store.remove(id)
    if (result.status === 'saved') notify({ message: t('meetings.doc.deleted'), severity: 'success' })
  }
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: no form stands here, and so no set of fields */}
      <div role="group" aria-label={t('meetings.doc.list')} className={classes.chips}>
        {documents.map((document) => (
          <button
            key={document.id}
            type="button"
            className={chips.chip}
            aria-pressed={document === selected}
            onClick={() => onPick(document.id)}
          >
            <span className={classes.chipText}>{displayTitle(document)}</span>
          </button>
        ))}
        <PhysicalButton size="sm" tone="ghost" leftSection={<IconPlus size={15} />} disabled={isBusy} onClick={onNew}>
          {t('meetings.doc.new')}
        </PhysicalButton>
      </div>
      {documents.length > 1 && (
        <PhosphorText variant="meta" component="p" style={{ marginBottom: 12 }}>
          {t('meetings.doc.primaryHint')}
        </PhosphorText>
      )}
      <DocumentTab
        key={id}
        document={selected}
        displayTitle={displayTitle(selected)}
        onContentChange={(content) => store.editContent(id, content)}
        onCitationClick={onCitationClick}
        onLeave={() => void store.flush(id)}
        onExport={(format) => onExport(id, format)}
        onDelete={remove}
      />
    </>
  )
}
