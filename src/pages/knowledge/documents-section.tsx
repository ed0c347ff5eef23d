import { Progress } from '@mantine/core'
import { IconFileText, IconRefresh, IconTrash } from '@tabler/icons-react'
import type { ReactNode } from 'react'
import { MOST_CHUNKS, type RagDocument, type RagIndexProgress } from '../../shared/knowledge/knowledge-state.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { ToolLoadError, ToolLoading, ToolSection } from '../tools/tool-list.tsx'
import toolClasses from '../tools/tools.module.css'
import type { useDeferredDelete } from '../tools/use-deferred-delete.ts'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { PAGE_VIEWPORT, VirtualLines } from '../ui/virtual-lines.tsx'
import { EmbeddingSetup } from './embedding-setup.tsx'
import classes from './knowledge.module.css'
import type { useDocuments } from './use-documents.ts'

interface DocumentsSectionProps {
  documents: ReturnType<typeof useDocuments>
  /** Those that aren't about to be deleted. */
  visible: readonly RagDocument[]
  remove: ReturnType<typeof useDeferredDelete>['remove']
  addButton: ReactNode
}

export function DocumentsSection({ documents, visible, remove, addButton }: DocumentsSectionProps) {
  const { t } = useI18n()
  const { list, isLoading, hasFailed, progress, error, reload, reindex } = documents
  const isFirstLoad = isLoading && list.length === 0

  const deleteDocument = ({ id, fileName }: RagDocument) =>
    remove({
      id,
      message: t('tools.knowledge.deleted', { name: fileName }),
      commit: async () => (await desktopApi.rag.removeDocument({ documentId: id })).success,
      onCommitted: () => void reload(),
    })

  return (
    <ToolSection title={t('rag.documents')} count={isFirstLoad ? undefined : visible.length}>
      <EmbeddingSetup onReady={documents.onModelReady} />
      {progress.map((running) => (
        <IndexingStatus key={running.documentId} progress={running} />
      ))}
      {error && (
        <p role="alert" className={classes.failure}>
          {error}
        </p>
      )}
      {hasFailed && <ToolLoadError message={t('tools.knowledge.loadFailed')} onRetry={() => void reload()} />}
      {isFirstLoad ? (
        <ToolLoading />
      ) : visible.length > 0 ? (
        <VirtualLines
          items={visible}
          keyOf={({ id }) => id}
          viewport={PAGE_VIEWPORT}
          label={t('rag.documents')}
          className={classes.documents}
        >
          {(document) => (
            <DocumentRow
              document={document}
              isIndexing={progress.some(({ documentId }) => documentId === document.id)}
              onReindex={() => void reindex(document.id)}
              onDelete={() => deleteDocument(document)}
            />
          )}
        </VirtualLines>
      ) : (
        !hasFailed && (
          <div className={toolClasses.emptyState}>
            <EmptyStateCard
              message={t('rag.noDocuments')}
              description={t('tools.knowledge.emptyHint')}
              action={addButton}
            />
          </div>
        )
      )}
    </ToolSection>
  )
}

function IndexingStatus({ progress }: { progress: RagIndexProgress }) {
  const { t } = useI18n()
  const { fileName, currentChunk, totalChunks, percent } = progress
  const label = t('common.labelled', { label: t('rag.indexing'), value: fileName })
  return (
    <div role="status" className={classes.indexing}>
      <div>
        <span>{label}</span>
        <span aria-live="off">
          {t('tools.knowledge.chunkProgress', { current: currentChunk, total: totalChunks, percent })}
        </span>
      </div>
      <Progress value={percent} size={6} aria-label={label} />
    </div>
  )
}

interface DocumentRowProps {
  document: RagDocument
  isIndexing: boolean
  onReindex: () => void
  onDelete: () => void
}

function DocumentRow({ document, isIndexing, onReindex, onDelete }: DocumentRowProps) {
  const { t } = useI18n()
  const { fileName, fileType, chunkCount } = document
  const status = documentIndexLabelKey(document, isIndexing)
  const reindexLabel = t('tools.knowledge.reindexItem', { name: fileName })
  return (
    <div className={toolClasses.row}>
      <IconFileText size={18} aria-hidden="true" className={classes.icon} />
      <span className={toolClasses.grow}>
        <span className={classes.fileName} title={fileName}>
          {fileName}
        </span>
        <span className={toolClasses.meta}>
          {fileType.toUpperCase()} · {t('tools.knowledge.chunkCount', { count: chunkCount })} ·{' '}
          <span data-status={status} className={classes.status}>
            {t(status)}
          </span>
          {chunkCount >= MOST_CHUNKS && ` · ${t('knowledge.onlyFirstPart')}`}
        </span>
      </span>
      <span className={toolClasses.rowActions}>
        {status === 'tools.knowledge.notIndexed' ? (
          <PhysicalButton size="sm" aria-label={reindexLabel} onClick={onReindex}>
            {t('rag.reindex')}
          </PhysicalButton>
        ) : (
          <IconButton label={reindexLabel} hint={t('rag.reindex')} onClick={onReindex}>
            <IconRefresh size={16} />
          </IconButton>
        )}
        <IconButton label={t('tools.deleteItem', { name: fileName })} hint={t('common.delete')} onClick={onDelete}>
          <IconTrash size={16} />
        </IconButton>
      </span>
    </div>
  )
}

/** A document without an index is never said to wait: nothing happens to it until the user asks for it. */
function documentIndexLabelKey({ indexed }: RagDocument, isIndexing: boolean) {
  if (isIndexing) return 'rag.indexing'
  return indexed ? 'rag.indexed' : 'tools.knowledge.notIndexed'
}
