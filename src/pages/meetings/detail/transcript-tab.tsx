import { Progress, Switch } from '@mantine/core'
import { IconSparkles, IconUsers } from '@tabler/icons-react'
import type { Virtualizer } from '@tanstack/react-virtual'
import { useEffect, useMemo, useRef, useState } from 'react'
import type { MeetingMemo } from '../../../shared/meetings/meetings.ts'
import { shownSpeaker } from '../../../shared/meetings/transcript-lines.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { useI18n } from '../../texts/i18n.tsx'
import chips from '../../ui/chip.module.css'
import { EmptyStateCard } from '../../ui/empty-state-card.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { PAGE_VIEWPORT, VirtualLines } from '../../ui/virtual-lines.tsx'
import { EditableSegment, type LineAsSeen } from '../editable-segment.tsx'
import { formatElapsed } from '../labels.ts'
import lineClasses from '../lines.module.css'
import classes from './detail.module.css'
import { buildTimeline, nearestItemIndex } from './timeline.ts'
import { extractDistinctSpeakers, type TranscriptSegment, type TranscriptView } from './transcript-segments.ts'

interface TranscriptTabProps {
  segments: readonly TranscriptSegment[]
  view: TranscriptView
  isEdited: boolean
  onViewChange: (view: TranscriptView) => void
  editable: boolean
  isRecording: boolean
  memos: readonly MeetingMemo[]
  onEditSegment: (segmentId: string, text: string, before: LineAsSeen) => void
  onPlay: (timestampMs: number) => void
  onPolish: () => void
  polishing: boolean
  onDiarize?: () => void
  diarizing?: boolean
  /** Of the citation that was followed last. */
  highlightedTimestampMs?: number | null
}

export function TranscriptTab(props: TranscriptTabProps) {
  const { segments, view, editable, isRecording, memos } = props
  const { polishing, diarizing = false, highlightedTimestampMs = null } = props
  const { t } = useI18n()
  const speakers = useMemo(() => extractDistinctSpeakers(segments), [segments])
  const [speaker, setSpeaker] = useState<string | null>(null)
  if (speaker !== null && !speakers.includes(speaker)) setSpeaker(null)
  const timeline = useMemo(() => buildTimeline(segments, memos, speaker), [segments, memos, speaker])

  const highlighted = nearestItemIndex(timeline, highlightedTimestampMs)
  const highlightedId = timeline[highlighted]?.id
  const lines = useRef<Virtualizer<HTMLElement, Element>>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls once for each citation, not for each new timeline
  useEffect(() => {
    if (highlighted >= 0) lines.current?.scrollToIndex(highlighted, { align: 'center' })
  }, [highlightedId, highlightedTimestampMs])

  const modelButton = (Icon: typeof IconUsers, label: TextKey, onClick: () => void) => (
    <PhysicalButton
      size="sm"
      tone="ghost"
      leftSection={<Icon size={15} />}
      disabled={polishing || diarizing || segments.length === 0}
      onClick={onClick}
    >
      {t(label)}
    </PhysicalButton>
  )
  return (
    <>
      <div className={classes.bar}>
        {props.isEdited && (
          <Switch
            withThumbIndicator={false}
            checked={view === 'edited'}
            label={t(view === 'edited' ? 'meeting.editedText' : 'meeting.originalText')}
            aria-label={t('meeting.editedText')}
            onChange={(event) => props.onViewChange(event.currentTarget.checked ? 'edited' : 'raw')}
          />
        )}
        <span className={classes.barEnd}>
          {modelButton(IconSparkles, polishing ? 'meeting.polishing' : 'meeting.polish', props.onPolish)}
          {props.onDiarize &&
            modelButton(IconUsers, diarizing ? 'meeting.diarizing' : 'meeting.diarize', props.onDiarize)}
        </span>
      </div>
      {polishing && <Progress value={100} striped animated size={3} mb={12} aria-hidden />}
      {speakers.length >= 2 && (
        <div className={classes.chips}>
          {[null, ...speakers].map((name) => (
            <button
              key={name ?? ''}
              type="button"
              className={chips.chip}
              aria-pressed={speaker === name}
              onClick={() => setSpeaker((before) => (before === name ? null : name))}
            >
              {name === null ? t('records.filter.all') : shownSpeaker(name, t)}
            </button>
          ))}
        </div>
      )}
      {(timeline.length === 0 || (isRecording && segments.length === 0)) && (
        <EmptyStateCard message={t(isRecording ? 'meetings.transcript.later' : 'meetings.transcript.empty')} />
      )}
      <VirtualLines items={timeline} keyOf={({ id }) => id} viewport={PAGE_VIEWPORT} handle={lines}>
        {(item, index) =>
          item.kind === 'memo' ? (
            <div className={lineClasses.memo} data-segment-id={item.id} data-timestamp={item.timestamp}>
              <span className={lineClasses.time}>{formatElapsed(item.timestamp)}</span>
              <span className={lineClasses.memoLabel}>{t('meetings.transcript.memo')}</span>
              <span className={lineClasses.text}>{item.text}</span>
            </div>
          ) : (
            <EditableSegment
              segmentId={item.id}
              timestamp={item.timestamp}
              text={item.text}
              {...(item.speaker && { speaker: item.speaker })}
              onEdit={props.onEditSegment}
              onPlay={props.onPlay}
              readOnly={!editable}
              highlighted={index === highlighted}
            />
          )
        }
      </VirtualLines>
    </>
  )
}
