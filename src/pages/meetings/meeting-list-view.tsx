import { Loader, Progress } from '@mantine/core'
import { IconAlertTriangle, IconFileImport, IconPlus, IconSearchOff, IconUsersGroup } from '@tabler/icons-react'
import { useEffect, useRef, useState } from 'react'
import type { FileTranscriptionProgress, MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import { desktopApi } from '../desktop-api.ts'
import { useAppNavigation } from '../navigation/navigation.tsx'
import { useSnapshot } from '../observable.ts'
import { useI18n } from '../texts/i18n.tsx'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { useNotify } from '../ui/notices.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SearchInput } from '../ui/search-input.tsx'
import { walkRows } from '../ui/tab-keys.ts'
import type { LiveRecording } from './live-recording.ts'
import { DeleteMeetingDialog, RenameMeetingDialog } from './meeting-dialogs.tsx'
import { filterMeetingsByTitle, hasMoreMeetings, MeetingListStore } from './meeting-list-store.ts'
import { MeetingRow } from './meeting-row.tsx'
import classes from './meetings.module.css'
import { changesMeetings } from './meetings-model.ts'

interface MeetingListViewProps {
  query: string
  onQueryChange: (query: string) => void
  live: LiveRecording
  equipment: string
  isStarting: boolean
  isImporting: boolean
  importProgress: FileTranscriptionProgress | null
  onStartMeeting: () => void
  onImportMeeting: () => void
  onCancelImport: () => void
  onOpen: (sessionId: string) => void
}

export function MeetingListView(props: MeetingListViewProps) {
  const { query, onQueryChange, live, onOpen } = props
  const { t } = useI18n()
  const { navigate } = useAppNavigation()
  const notify = useNotify()
  const [list] = useState(() => new MeetingListStore())
  const { sessions, total, loadState, loadingMore } = useSnapshot(list)
  const { progress } = useSnapshot(live)
  const [renaming, setRenaming] = useState<MeetingSessionListItem | null>(null)
  const [deleting, setDeleting] = useState<MeetingSessionListItem | null>(null)
  useReloads(list, progress !== null)

  const isEmpty = loadState === 'ready' && total === 0 && sessions.length === 0
  const visible = filterMeetingsByTitle(sessions, query, t('meeting.untitled'))
  const hasMore = hasMoreMeetings(sessions.length, total)
  const actions = <ListActions {...props} />
  const loadMore = async () => {
    if (!(await list.loadMore())) notify({ message: t('meetings.loadMoreError'), severity: 'error' })
  }

  return (
    <Page onKeyDown={walkRows}>
      <PageHeader
        title={t('nav.meeting')}
        count={total > 0 ? t('meeting.sessions', { count: total }) : null}
        description={props.equipment || '\u00a0'}
        action={loadState === 'ready' && !isEmpty && actions}
      />
      {props.isImporting && <ImportStatus progress={props.importProgress} onCancel={props.onCancelImport} />}
      {loadState === 'loading' && (
        <div role="status" aria-label={t('common.loading')} className={classes.loading}>
          <Loader size="sm" />
        </div>
      )}
      {loadState === 'error' && (
        <EmptyStateCard
          icon={<IconAlertTriangle />}
          message={t('meetings.loadError.title')}
          description={t('meetings.loadError.description')}
          action={
            <PhysicalButton size="sm" onClick={() => void list.loadFirst()}>
              {t('common.retry')}
            </PhysicalButton>
          }
        />
      )}
      {isEmpty && (
        <EmptyStateCard
          icon={<IconUsersGroup />}
          message={t('meetings.empty.title')}
          description={t('meetings.empty.description')}
          action={<div className={classes.emptyActions}>{actions}</div>}
        />
      )}
      {loadState === 'ready' && !isEmpty && (
        <>
          <SearchInput
            value={query}
            onChange={onQueryChange}
            placeholder={t('meetings.searchPlaceholder')}
            found={query.trim() ? visible.length : undefined}
          />
          {visible.length === 0 && (
            <div className={classes.noResults}>
              <EmptyStateCard
                icon={<IconSearchOff />}
                message={t('meetings.noResults.title')}
                description={
                  hasMore
                    ? t('meetings.noResults.partial', { count: sessions.length })
                    : t('meetings.noResults.description')
                }
                action={
                  <PhysicalButton size="sm" onClick={() => navigate('search', { query })}>
                    {t('unifiedSearch.homeHint')}
                  </PhysicalButton>
                }
              />
            </div>
          )}
          <ul aria-label={t('nav.meeting')} className={classes.rows}>
            {visible.map((item) => (
              <MeetingRow
                key={item.id}
                item={item}
                savedPercent={progress?.sessionId === item.id ? progress.percent : null}
                onOpen={onOpen}
                onRename={setRenaming}
                onDelete={setDeleting}
              />
            ))}
          </ul>
          {hasMore && (
            <div className={classes.more}>
              <PhysicalButton size="sm" busy={loadingMore} onClick={() => void loadMore()}>
                {t(loadingMore ? 'meetings.loadingMore' : 'meetings.loadMore')}
              </PhysicalButton>
              <PhosphorText variant="meta">{t('meetings.shown', { shown: sessions.length, total })}</PhosphorText>
            </div>
          )}
        </>
      )}
      {renaming && <RenameMeetingDialog item={renaming} list={list} onClose={() => setRenaming(null)} />}
      {deleting && (
        <DeleteMeetingDialog
          id={deleting.id}
          title={deleting.title}
          remove={(id) => list.delete(id)}
          onClose={() => setDeleting(null)}
          onDeleted={() => {
            setDeleting(null)
            notify({ message: t('meetings.deleted'), severity: 'success' })
          }}
        />
      )}
    </Page>
  )
}

function useReloads(list: MeetingListStore, isSaving: boolean): void {
  useEffect(() => {
    void list.loadFirst()
    const subscriptions = [
      desktopApi.meetingMode.onSessionCompleted(() => void list.loadFirst()),
      desktopApi.app.onDataChanged((event) => {
        if (changesMeetings(event)) void list.loadFirst()
      }),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [list])
  const wasSaving = useRef(false)
  useEffect(() => {
    if (wasSaving.current && !isSaving) void list.loadFirst()
    wasSaving.current = isSaving
  }, [list, isSaving])
}

function ListActions({ isStarting, isImporting, onImportMeeting, onStartMeeting }: MeetingListViewProps) {
  const { t } = useI18n()
  const isBusy = isStarting || isImporting
  return (
    <>
      <PhysicalButton leftSection={<IconFileImport size={16} />} disabled={isBusy} onClick={onImportMeeting}>
        {t(isImporting ? 'meetings.importing' : 'meetings.import')}
      </PhysicalButton>
      <PhysicalButton
        tone="accent"
        leftSection={isStarting ? <Loader size={14} color="currentColor" /> : <IconPlus size={16} />}
        disabled={isBusy}
        onClick={onStartMeeting}
      >
        {t(isStarting ? 'meetings.starting' : 'meeting.newMeeting')}
      </PhysicalButton>
    </>
  )
}

interface ImportStatusProps {
  progress: FileTranscriptionProgress | null
  onCancel: () => void
}

function ImportStatus({ progress, onCancel }: ImportStatusProps) {
  const { t } = useI18n()
  const share = progress && ` ${progress.currentChunk}/${progress.totalChunks} · ${progress.percent}%`
  return (
    <div role="status" className={classes.importStatus}>
      <Progress
        value={progress?.percent ?? 100}
        animated={!progress}
        striped={!progress}
        size="sm"
        aria-label={t('meetings.importing')}
        aria-hidden={!progress}
      />
      <span>
        {t('meetings.importing')}
        <span aria-live="off">{share}</span>
      </span>
      <PhysicalButton size="sm" onClick={onCancel}>
        {t('common.cancel')}
      </PhysicalButton>
    </div>
  )
}
