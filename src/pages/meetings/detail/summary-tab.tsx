import { Checkbox, Progress } from '@mantine/core'
import { IconCopy, IconPencil, IconSparkles } from '@tabler/icons-react'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import type { MeetingMinutes } from '../../../shared/meetings/minutes.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { EmptyStateCard } from '../../ui/empty-state-card.tsx'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { type ActionItem, bodyBesideActionItems } from './checklist.ts'
import { renderChildrenWithCitations } from './citations.tsx'
import classes from './detail.module.css'
import { MarkdownRenderer } from './markdown-renderer.tsx'
import { SectionTitle } from './section-title.tsx'
import type { SummarySource } from './summary-source.ts'

interface MeetingSummaryTabProps {
  source: SummarySource
  actionItems: readonly ActionItem[]
  onToggleActionItem: (item: ActionItem, done: boolean) => void
  onCopyActionItems: () => void
  canGenerate: boolean
  isRecording: boolean
  generating: boolean
  onCreateSummary: () => void
  onChooseTemplate: () => void
  onEditDocument: (documentId: string) => void
  onJumpToTimestamp: (timestampMs: number) => void
}

export function MeetingSummaryTab(props: MeetingSummaryTabProps) {
  const { source, onJumpToTimestamp } = props
  if (source.kind === 'none') return <NoSummary {...props} />
  if (source.kind === 'minutes') return <Minutes minutes={source.minutes} onJump={onJumpToTimestamp} />
  if (source.kind === 'markdown') {
    return <MarkdownRenderer content={source.markdown} onCitationClick={onJumpToTimestamp} />
  }
  return <DocumentSummary {...props} document={source.document} />
}

function NoSummary(props: MeetingSummaryTabProps) {
  const { generating, canGenerate, isRecording, onCreateSummary, onChooseTemplate } = props
  const { t } = useI18n()
  if (generating) {
    return (
      <div role="status" className={classes.generating}>
        <Progress value={100} striped animated size={3} aria-hidden />
        {t('meetings.summary.creating')}
      </div>
    )
  }
  const reason = isRecording ? 'meetings.transcript.later' : 'meetings.summary.empty.noTranscript'
  return (
    <EmptyStateCard
      icon={<IconSparkles />}
      message={t('meetings.summary.empty.title')}
      description={t(canGenerate ? 'meetings.summary.empty.description' : reason)}
      action={
        canGenerate && (
          <div className={classes.emptyActions}>
            <PhysicalButton tone="accent" onClick={onCreateSummary}>
              {t('meetings.summary.create')}
            </PhysicalButton>
            <PhysicalButton tone="ghost" onClick={onChooseTemplate}>
              {t('meetings.summary.chooseTemplate')}
            </PhysicalButton>
          </div>
        )
      }
    />
  )
}

function Minutes({ minutes, onJump }: { minutes: MeetingMinutes; onJump: (timestampMs: number) => void }) {
  const { t } = useI18n()
  const { summary, decisions, actionItems } = minutes
  return (
    <div className={classes.minutes}>
      {summary.trim() && <p className={classes.plainText}>{renderChildrenWithCitations(summary, onJump)}</p>}
      {decisions.length > 0 && (
        <section>
          <SectionTitle title={t('meetings.summary.decisions')} />
          <ul>
            {withKeys(decisions).map(([key, decision]) => (
              <li key={key}>{renderChildrenWithCitations(decision, onJump)}</li>
            ))}
          </ul>
        </section>
      )}
      {actionItems.length > 0 && (
        <section>
          <SectionTitle title={t('meetings.summary.actionItems')} />
          <ul>
            {withKeys(actionItems).map(([key, { task, assignee, deadline }]) => (
              <li key={key}>
                {renderChildrenWithCitations(task, onJump)}
                <span className={classes.taskDetails}>
                  {[assignee, deadline]
                    .filter(Boolean)
                    .map((detail) => ` · ${detail}`)
                    .join('')}
                </span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  )
}

/** Minutes are only read here, so that a place is as good as a name. */
const withKeys = <Item,>(items: readonly Item[]): [string, Item][] => items.map((item, place) => [`${place}`, item])

/** "2026. 1. 3" begins a date and no list. */
const asOneLine = (text: string) => text.replace(/^(\d+)(?=[.)] )/, '$1\\')

function DocumentSummary(props: MeetingSummaryTabProps & { document: MeetingDocument }) {
  const { document, actionItems, onToggleActionItem, onCopyActionItems, onEditDocument, onJumpToTimestamp } = props
  const { t } = useI18n()
  const open = actionItems.filter((item) => !item.done).length
  return (
    <>
      <div className={classes.bar}>
        <PhosphorText variant="label" className={classes.documentName}>
          {document.title}
        </PhosphorText>
        <span className={classes.barEnd}>
          <PhysicalButton
            size="sm"
            tone="ghost"
            leftSection={<IconPencil size={15} />}
            onClick={() => onEditDocument(document.id)}
          >
            {t('meetings.summary.edit')}
          </PhysicalButton>
        </span>
      </div>
      {actionItems.length > 0 && (
        <section aria-label={t('meetings.summary.actionItems')} className={classes.todos}>
          <SectionTitle
            title={
              <>
                {t('meetings.summary.actionItems')}{' '}
                <PhosphorText variant="meta">
                  {open}/{actionItems.length}
                </PhosphorText>
              </>
            }
            action={
              <PhysicalButton size="sm" tone="ghost" leftSection={<IconCopy size={15} />} onClick={onCopyActionItems}>
                {t('meetings.summary.copyActionItems')}
              </PhysicalButton>
            }
          />
          <ul>
            {actionItems.map((item) => (
              <li key={item.id} data-done={item.done || undefined}>
                <Checkbox
                  size="xs"
                  aria-labelledby={item.id}
                  checked={item.done}
                  onChange={(event) => onToggleActionItem(item, event.currentTarget.checked)}
                />
                <div id={item.id}>
                  <MarkdownRenderer content={asOneLine(item.text)} onCitationClick={onJumpToTimestamp} />
                </div>
              </li>
            ))}
          </ul>
        </section>
      )}
      <MarkdownRenderer
        content={actionItems.length > 0 ? bodyBesideActionItems(document.content) : document.content}
        onCitationClick={onJumpToTimestamp}
      />
    </>
  )
}
