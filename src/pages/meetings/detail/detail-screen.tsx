import { IconMessageCircleQuestion } from '@tabler/icons-react'
import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/explain-error.ts'
import type { Failure } from '../../../shared/errors.ts'
import type { DocumentRequest, MeetingDocument } from '../../../shared/meetings/documents.ts'
import type { MeetingMemo, MeetingSessionDetail } from '../../../shared/meetings/meetings.ts'
import { readMinutes } from '../../../shared/meetings/minutes.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { useNotify } from '../../ui/notices.tsx'
import { Page } from '../../ui/page.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { SegmentControl } from '../../ui/segment-control.tsx'
import { PAGE_VIEWPORT } from '../../ui/virtual-lines.tsx'
import { DeleteMeetingDialog } from '../meeting-dialogs.tsx'
import { AddDocumentDialog } from './add-document-dialog.tsx'
import { MeetingChatPanel } from './chat-panel.tsx'
import { formatActionItemsForCopy, selectPrimaryActionItems } from './checklist.ts'
import classes from './detail.module.css'
import { DetailHeader } from './detail-header.tsx'
import { DetailToolbar } from './detail-toolbar.tsx'
import { DocumentsPanel } from './documents-panel.tsx'
import { MissingParts } from './missing-parts.tsx'
import { buildNotesEnhanceRequest, pickNotesEnhanceTemplateId } from './notes-minutes.ts'
import { MeetingNotesTab } from './notes-tab.tsx'
import { selectSummarySource, summaryCopyText } from './summary-source.ts'
import { MeetingSummaryTab } from './summary-tab.tsx'
import { TranscriptTab } from './transcript-tab.tsx'
import { useDocumentGeneration } from './use-document-generation.ts'
import { useDocumentTemplates } from './use-document-templates.ts'
import { useLineSound } from './use-line-sound.ts'
import { useMeetingDocuments } from './use-meeting-documents.ts'
import { useMeetingExports } from './use-meeting-exports.ts'
import { useMeetingTranscript } from './use-meeting-transcript.ts'

const MEETING_DETAIL_TABS = ['summary', 'transcript', 'documents', 'notes'] as const
type DetailTab = (typeof MEETING_DETAIL_TABS)[number]

interface MeetingDetailTabsProps {
  /** A newer one, as a sync brings it, takes nothing away that the user is typing. */
  detail: MeetingSessionDetail
  /** The moment that a search led to. */
  foundMs?: number
  onBack: () => void
  onDeleted: () => void
}

export function MeetingDetailTabs({ detail, foundMs, onBack, onDeleted }: MeetingDetailTabsProps) {
  const { t, locale } = useI18n()
  const { id: sessionId } = detail
  const [current, setCurrent] = useState(detail)
  const [tab, setTab] = useState<DetailTab>(foundMs === undefined ? 'summary' : 'transcript')
  const playFrom = useLineSound(sessionId)
  const [citedMs, setCitedMs] = useState<number | null>(foundMs ?? null)
  const [pickedId, setPickedId] = useState<string | null>(null)
  /** The tab from which the dialog was opened, null while it is closed. */
  const [dialogFrom, setDialogFrom] = useState<'summary' | 'documents' | null>(null)
  const [isDeleting, setIsDeleting] = useState(false)
  const [chat, setChat] = useState<'none' | 'shown' | 'hidden'>('none')

  const panel = useRef<HTMLDivElement>(null)
  useTabFromItsTop(panel, tab)

  const failures = useTranscriptNotices()
  const transcript = useMeetingTranscript(detail, failures)
  const { documents, store } = useMeetingDocuments(detail.documents, failures.onFailed)
  const templates = useDocumentTemplates()
  useFreshDetail(detail, (fresh) => {
    setCurrent(fresh)
    transcript.adopt(fresh)
    store.adopt(fresh.documents)
  })

  const source = useMemo(
    () => selectSummarySource(documents, current.minutesMarkdown, readMinutes(current.minutes)),
    [documents, current.minutesMarkdown, current.minutes],
  )
  const actionItems = useMemo(() => selectPrimaryActionItems(documents), [documents])
  // By another computer: this one would show the recording.
  const isRecording = current.status === 'recording'
  const hasTranscript = transcript.selectedText.trim() !== ''
  const exports = useMeetingExports({ sessionId, source, hasTranscript, flush: (id) => store.flush(id) })

  const addDocument = useCallback(
    (document: MeetingDocument) => {
      store.add(document)
      setPickedId(document.id)
    },
    [store],
  )
  const { isGenerating, generate } = useDocumentGeneration(`document ${sessionId}`, addDocument)
  const notesMinutes = useDocumentGeneration(`notes ${sessionId}`, addDocument)
  const generateFromDialog = (request: Omit<DocumentRequest, 'sessionId'>) =>
    generate({ sessionId, ...request }, () => {
      if (dialogFrom === 'documents') setTab('documents')
      setDialogFrom(null)
    })
  const enhanceNotes = (notes: string) => {
    const title = t('meetings.notes.enhancedDocTitle')
    const request = buildNotesEnhanceRequest({ sessionId, notes, templates, title, locale })
    if (request) notesMinutes.generate(request, () => setTab('documents'))
  }

  const jumpTo = useCallback((timestampMs: number) => {
    setCitedMs(timestampMs)
    setTab('transcript')
  }, [])
  const setMemos = (memos: readonly MeetingMemo[]) =>
    setCurrent((before) => ({ ...before, memos: [...memos], memoCount: memos.length }))
  const counts: Partial<Record<DetailTab, number>> = { documents: documents.length, notes: current.memos.length }

  return (
    <Page>
      <DetailHeader
        detail={current}
        onBack={onBack}
        onRenamed={(title) => setCurrent((before) => ({ ...before, title }))}
      />
      {current.gaps && <MissingParts gaps={current.gaps} />}
      <DetailToolbar
        exports={exports}
        summary={summaryCopyText(source, t)}
        transcript={transcript.selectedText}
        onDelete={() => setIsDeleting(true)}
      />
      <div className={classes.tabs}>
        <SegmentControl
          ariaLabel={t('meetings.tabs.label')}
          value={tab}
          onChange={setTab}
          options={MEETING_DETAIL_TABS.map((value) => ({
            value,
            label: t(`meetings.tab.${value}`),
            badge: counts[value] || null,
          }))}
        />
        <PhysicalButton
          selected={chat === 'shown'}
          aria-pressed={chat === 'shown'}
          leftSection={<IconMessageCircleQuestion size={16} />}
          onClick={() => setChat(chat === 'shown' ? 'hidden' : 'shown')}
        >
          {t('meetings.ask')}
        </PhysicalButton>
      </div>
      <div ref={panel} role="tabpanel" aria-label={t(`meetings.tab.${tab}`)} className={classes.panel}>
        {tab === 'summary' && (
          <MeetingSummaryTab
            source={source}
            actionItems={actionItems}
            onToggleActionItem={({ lineIndex }, done) => {
              if (documents[0]) void store.toggleActionItem(documents[0].id, lineIndex, done)
            }}
            onCopyActionItems={() =>
              exports.copy(formatActionItemsForCopy(actionItems), 'meetings.summary.actionItemsCopied')
            }
            canGenerate={hasTranscript}
            isRecording={isRecording}
            generating={isGenerating}
            onCreateSummary={() => generate({ sessionId, templateId: pickNotesEnhanceTemplateId(templates) })}
            onChooseTemplate={() => setDialogFrom('summary')}
            onEditDocument={(documentId) => {
              setPickedId(documentId)
              setTab('documents')
            }}
            onJumpToTimestamp={jumpTo}
          />
        )}
        {tab === 'transcript' && (
          <TranscriptTab
            segments={transcript.segments}
            isRecording={isRecording}
            view={transcript.view}
            isEdited={transcript.isEdited}
            onViewChange={transcript.setView}
            editable={transcript.editable}
            memos={current.memos}
            onEditSegment={transcript.editSegment}
            onPlay={playFrom}
            onPolish={() => void transcript.polish()}
            polishing={transcript.polishing}
            onDiarize={() => void transcript.diarize(setCurrent)}
            diarizing={transcript.diarizing}
            highlightedTimestampMs={citedMs}
          />
        )}
        {tab === 'documents' && (
          <DocumentsPanel
            documents={documents}
            store={store}
            pickedId={pickedId}
            onPick={setPickedId}
            isBusy={isGenerating || dialogFrom !== null}
            onNew={() => setDialogFrom('documents')}
            onCitationClick={jumpTo}
            onExport={exports.exportDocument}
          />
        )}
        {tab === 'notes' && (
          <MeetingNotesTab
            sessionId={sessionId}
            recordedMemos={current.memos}
            enhancing={notesMinutes.isGenerating}
            onEnhance={enhanceNotes}
            onMemosChanged={setMemos}
          />
        )}
      </div>
      {chat !== 'none' && (
        <MeetingChatPanel sessionId={sessionId} hidden={chat === 'hidden'} onClose={() => setChat('hidden')} />
      )}
      <AddDocumentDialog
        open={dialogFrom !== null}
        onClose={() => setDialogFrom(null)}
        onGenerate={generateFromDialog}
        templates={templates}
        generating={isGenerating}
      />
      {isDeleting && (
        <DeleteMeetingDialog
          id={sessionId}
          title={current.title}
          remove={(id) => answerOf(desktopApi.meetingMode.deleteSession({ sessionId: id }))}
          onClose={() => setIsDeleting(false)}
          onDeleted={onDeleted}
        />
      )}
    </Page>
  )
}

/** A tab is read from its beginning, also where the one before was scrolled far down. */
function useTabFromItsTop(panel: RefObject<HTMLElement | null>, tab: DetailTab): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each tab
  useLayoutEffect(() => {
    const { current } = panel
    const marginTop = current ? Number.parseFloat(getComputedStyle(current).scrollMarginTop) : 0
    const viewport = current?.closest(PAGE_VIEWPORT)
    if (!current || !viewport) return
    const hidden = viewport.getBoundingClientRect().top + marginTop - current.getBoundingClientRect().top
    if (hidden > 0) viewport.scrollTop -= hidden
  }, [tab])
}

function useFreshDetail(detail: MeetingSessionDetail, adopt: (fresh: MeetingSessionDetail) => void): void {
  const known = useRef(detail)
  const latest = useRef(adopt)
  latest.current = adopt
  useEffect(() => {
    if (known.current === detail) return
    known.current = detail
    latest.current(detail)
  }, [detail])
}

function useTranscriptNotices() {
  const { t } = useI18n()
  const notify = useNotify()
  return useMemo(
    () => ({
      onFailed: (error: Failure) => notify({ message: errorText(error, t), severity: 'error' }),
      onPolished: () => notify({ message: t('meeting.polished'), severity: 'success' }),
      onPolishFailed: (error: Failure) =>
        notify({ message: `${t('meeting.polishFailed')}: ${errorText(error, t)}`, severity: 'error' }),
      onDiarizeFailed: (error: Failure) =>
        notify({ message: `${t('meeting.diarize')}: ${errorText(error, t)}`, severity: 'error' }),
    }),
    [t, notify],
  )
}
