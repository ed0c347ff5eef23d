import { IconAlertTriangle, IconBadgeCc, IconBadgeCcFilled, IconUsersGroup } from '@tabler/icons-react'
import { type ReactNode, useId } from 'react'
import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { desktopApi } from '../desktop-api.ts'
import { DictationHint } from '../keys/dictation-hint.tsx'
import { MeetingStatusBadge } from '../meetings/meeting-facts.tsx'
import { useAppNavigation } from '../navigation/navigation.tsx'
import { openModelGuide, openSettings } from '../navigation/window-events.ts'
import { recordFailure, recordPreview } from '../records/record-text.ts'
import {
  formatClockTime,
  formatDayLabel,
  formatDurationLong,
  getDateKey,
  recordModeLabelKey,
} from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useDeferredHidden, withoutHidden } from '../tools/use-deferred-delete.ts'
import { LinkButton } from '../ui/link-button.tsx'
import { Page } from '../ui/page.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import { FileDropZone } from './file-drop-zone.tsx'
import classes from './home.module.css'
import { type HomeData, useHomeData } from './use-home-data.ts'

export function HomePage() {
  const { t, locale } = useI18n()
  const { navigate } = useAppNavigation()
  const data = useHomeData()
  const hidden = useDeferredHidden()

  return (
    <Page>
      <header className={classes.header}>
        <PhosphorText variant="hero" component="h1">
          {t('home.title')}
        </PhosphorText>
        <PhosphorText variant="compact" style={{ color: 'var(--vy-text-secondary)' }}>
          {formatDayLabel(Date.now(), locale)}
        </PhosphorText>
      </header>
      <DictationHint onSetShortcut={() => openSettings('general')} />
      <div className={classes.actions}>
        <PhysicalButton
          tone="accent"
          leftSection={<IconUsersGroup size={16} />}
          onClick={() => navigate('meetings', { startMeeting: true })}
        >
          {t('home.action.newMeeting')}
        </PhysicalButton>
        <CaptionToggle {...data} />
        {data.polishesLocally && data.llmConnected === false && <LocalAiOff />}
      </div>
      <TodaySummary stats={data.stats} />
      <div className={classes.columns}>
        <Section title={t('home.recentRecords')} onViewAll={() => navigate('records')}>
          <Rows entries={data.records && withoutHidden(data.records, hidden)} empty={t('home.emptyRecords')}>
            {(record) => <RecordRow key={record.id} record={record} />}
          </Rows>
        </Section>
        <Section title={t('home.recentMeetings')} onViewAll={() => navigate('meetings')}>
          <Rows entries={data.meetings} empty={t('home.emptyMeetings')}>
            {(meeting) => <MeetingRow key={meeting.id} meeting={meeting} />}
          </Rows>
        </Section>
      </div>
      {data.records && data.meetings && (
        <Section title={t('home.fileTranscription')}>
          <div className={classes.files}>
            <FileDropZone />
          </div>
        </Section>
      )}
    </Page>
  )
}

/** Beside the buttons: it comes later than the page, and below them it would push the records away under the pointer. */
function LocalAiOff() {
  const { t } = useI18n()
  return (
    <div role="status" className={classes.offline}>
      <IconAlertTriangle size={18} aria-hidden="true" />
      <span>{t('home.status.llmOffline')}</span>
      <PhysicalButton size="sm" onClick={openModelGuide}>
        {t('home.status.openGuide')}
      </PhysicalButton>
    </div>
  )
}

const CAPTION_LABELS = {
  inactive: 'home.action.captionStart',
  starting: 'home.action.captionStarting',
  active: 'home.action.captionStop',
  stopping: 'meetings.live.stopping',
} as const

function CaptionToggle({ captionState, meetingRecording }: HomeData) {
  const { t } = useI18n()
  const active = captionState === 'active' && !meetingRecording
  const toggle = () => {
    if (meetingRecording) return
    if (active) desktopApi.caption.stop().catch(() => undefined)
    else if (captionState === 'inactive') desktopApi.caption.start().catch(() => undefined)
  }
  // A meeting's own captions are nothing to stop here.
  const label = CAPTION_LABELS[meetingRecording ? 'inactive' : captionState]
  return (
    <Tooltip label={t('home.action.captionBlocked')} disabled={!meetingRecording}>
      <span>
        <PhysicalButton
          disabled={meetingRecording}
          busy={!active && captionState !== 'inactive'}
          leftSection={active ? <IconBadgeCcFilled size={16} /> : <IconBadgeCc size={16} />}
          onClick={toggle}
        >
          {t(label)}
        </PhysicalButton>
      </span>
    </Tooltip>
  )
}

/** Less would read as no time at all. */
const LEAST_RECORDED_MS = 1000

function TodaySummary({ stats }: Pick<HomeData, 'stats'>) {
  const { t, locale } = useI18n()
  // Keeps the place, so that what stands below doesn't jump.
  if (!stats) return <div className={classes.summary}>&nbsp;</div>
  const number = (value: number) => value.toLocaleString(locale)
  const texts = [
    t('home.summary.sessions', { count: number(stats.todaySessionCount) }),
    t('home.summary.words', { count: number(stats.todayWordCount) }),
    ...(stats.todayRecordingTimeMs >= LEAST_RECORDED_MS
      ? [t('home.summary.minutes', { time: formatDurationLong(stats.todayRecordingTimeMs, locale) })]
      : []),
    ...(stats.streakDays > 1 ? [t('home.summary.streak', { count: number(stats.streakDays) })] : []),
  ]
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields
    <div role="group" aria-label={t('home.summary.label')} className={classes.summary}>
      {texts.map((text) => (
        <span key={text}>{text}</span>
      ))}
    </div>
  )
}

function Section({ title, onViewAll, children }: { title: string; onViewAll?: () => void; children: ReactNode }) {
  const { t } = useI18n()
  const id = useId()
  return (
    <section aria-labelledby={id} className={classes.section}>
      <div className={classes.sectionHead}>
        <PhosphorText variant="heading" component="h2" id={id}>
          {title}
        </PhosphorText>
        {onViewAll && <LinkButton onClick={onViewAll}>{t('home.viewAll')}</LinkButton>}
      </div>
      {children}
    </section>
  )
}

interface RowsProps<Entry> {
  entries: readonly Entry[] | null
  empty: string
  children: (entry: Entry) => ReactNode
}

function Rows<Entry>({ entries, empty, children }: RowsProps<Entry>) {
  if (!entries) return null
  return entries.length > 0 ? entries.map(children) : <p className={classes.empty}>{empty}</p>
}

function RecordRow({ record }: { record: HistoryEntry }) {
  const { t, locale, formatRelativeDate } = useI18n()
  const { navigate } = useAppNavigation()
  const { title } = recordPreview(record)
  const text = title || recordFailure(record, t) || ''
  const isToday = getDateKey(record.createdAt) === getDateKey(Date.now())
  return (
    <button type="button" className={classes.rowButton} onClick={() => navigate('records', { recordId: record.id })}>
      <span className={classes.time}>
        {isToday ? formatClockTime(record.createdAt, locale) : formatRelativeDate(record.createdAt)}
      </span>
      {record.status === 'error' && <span className={classes.failed}>{t('records.status.error')}</span>}
      <span className={classes.rowText} data-failure={!title || undefined}>
        {text}
      </span>
      {record.mode !== 'dictation' && <span className={classes.mode}>{t(recordModeLabelKey(record.mode))}</span>}
    </button>
  )
}

function MeetingRow({ meeting }: { meeting: MeetingSessionListItem }) {
  const { t, locale, formatRelativeDate } = useI18n()
  const { navigate } = useAppNavigation()
  const title = meeting.title || t('meeting.untitled')
  const duration = meeting.durationMs === null ? '' : ` · ${formatDurationLong(meeting.durationMs, locale)}`
  return (
    <button
      type="button"
      className={classes.rowButton}
      onClick={() => navigate('meetings', { meetingSessionId: meeting.id })}
    >
      <span className={classes.rowText}>
        {title}
        <small>
          {formatRelativeDate(meeting.startedAt)}
          {duration}
        </small>
      </span>
      {meeting.status === 'processing' ? (
        <TactileBadge tone="accent">{t('home.meetingInProgress')}</TactileBadge>
      ) : (
        <MeetingStatusBadge status={meeting.status} />
      )}
    </button>
  )
}
