import { Progress, TextInput } from '@mantine/core'
import {
  IconAlertTriangle,
  IconBulb,
  IconCircleCheck,
  IconListCheck,
  IconPlayerStopFilled,
  IconTag,
} from '@tabler/icons-react'
import type { Virtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, memo, useCallback, useEffect, useRef, useState } from 'react'
import type { CaptionSegment } from '../../shared/captions/captions.ts'
import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { useSnapshot } from '../observable.ts'
import { useI18n } from '../texts/i18n.tsx'
import { AudioVisualizerBar } from '../ui/audio-visualizer-bar.tsx'
import { Led } from '../ui/led.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { vyraPalette } from '../ui/tokens.ts'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { VirtualLines } from '../ui/virtual-lines.tsx'
import { VisuallyHidden } from '../ui/visually-hidden.tsx'
import { EditableSegment } from './editable-segment.tsx'
import { formatElapsed } from './labels.ts'
import lineClasses from './lines.module.css'
import type { InputLevel, LiveRecording } from './live-recording.ts'
import classes from './recording.module.css'

export function RecordingView({ live }: { live: LiveRecording }) {
  const { t } = useI18n()
  const state = useSnapshot(live)
  const isSaving = state.stateInfo?.state === 'processing'
  return (
    <div className={classes.page}>
      <PageHeader
        title={t('meetings.live.title')}
        count={
          <span className={classes.state} data-saving={isSaving || undefined}>
            <Led color={isSaving ? 'orange' : 'red'} pulse={!isSaving} size={12} />
            <span role="status">{t(isSaving ? 'meetings.status.processing' : 'meetings.status.recording')}</span>
            <Clock since={state.clockStart} />
          </span>
        }
        action={
          !isSaving && (
            <PhysicalButton
              tone="danger"
              leftSection={<IconPlayerStopFilled size={16} />}
              disabled={state.isStopping}
              onClick={() => void live.handleStopRecording()}
            >
              {t(state.isStopping ? 'meetings.live.stopping' : 'meeting.stopRecording')}
            </PhysicalButton>
          )
        }
      />
      {isSaving && state.progress && (
        <div className={classes.progress}>
          <Progress value={state.progress.percent} size="sm" aria-label={t('meetings.status.processing')} />
          {t(`meeting.processingStep.${state.progress.step}`)} ({state.progress.percent}%)
        </div>
      )}
      {state.stateInfo?.problems.map(({ kind }) => (
        <div key={kind} role="alert" className={classes.failure}>
          <IconAlertTriangle size={18} aria-hidden="true" />
          {t(`meetings.problem.${kind}`)}
        </div>
      ))}
      <div className={classes.columns}>
        <LiveTranscript live={live} segments={state.segments} start={state.recordingStart} readOnly={isSaving} />
        <LiveNotes live={live} memos={state.memos} input={state.memoInput} readOnly={isSaving} />
      </div>
      {!isSaving && <Meter inputLevel={live.inputLevel} />}
    </div>
  )
}

/** Apart, so that its second draws nothing else. */
function Clock({ since }: { since: number }) {
  const { t } = useI18n()
  const [now, setNow] = useState(() => performance.now())
  useEffect(() => {
    const tick = () => setNow(performance.now())
    tick()
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [])
  return (
    <span role="timer" aria-label={t('meetings.live.elapsed')} className={classes.clock}>
      {formatElapsed(since ? now - since : 0)}
    </span>
  )
}

function Meter({ inputLevel }: { inputLevel: InputLevel }) {
  const { t } = useI18n()
  const { level } = useSnapshot(inputLevel)
  return (
    <section aria-label={t('meetings.live.level')} className={classes.meter}>
      <AudioVisualizerBar audioLevel={level} bars={36} height={32} barWidth={6} gap={5} />
    </section>
  )
}

interface LiveTranscriptProps {
  live: LiveRecording
  segments: readonly CaptionSegment[]
  start: number
  readOnly: boolean
}

const LiveTranscript = memo(function LiveTranscript({ live, segments, start, readOnly }: LiveTranscriptProps) {
  const { t } = useI18n()
  const edit = useCallback((id: string, text: string) => void live.handleLiveEditSegment(id, text), [live])
  const viewport = useRef<HTMLDivElement>(null)
  const lines = useRef<Virtualizer<HTMLElement, Element>>(null)
  const onScroll = useFollowedEnd(viewport, lines, segments.length)
  return (
    <section aria-label={t('meetings.live.transcript')} className={classes.pane}>
      <div className={classes.paneHead}>
        <PhosphorText variant="heading" component="h2">
          {t('meetings.live.transcript')}
        </PhosphorText>
        <PhosphorText variant="meta">{t('meetings.live.segmentCount', { count: segments.length })}</PhosphorText>
      </div>
      {!readOnly && (
        <PhosphorText variant="meta" component="p" className={classes.hint}>
          {t('meetings.live.editHint')}
        </PhosphorText>
      )}
      <div ref={viewport} data-live-lines className={`${classes.scroller} ${lineClasses.live}`} onScroll={onScroll}>
        {segments.length === 0 && <p className={classes.waiting}>{t('meetings.live.waiting')}</p>}
        <VirtualLines items={segments} keyOf={({ id }) => id} viewport="[data-live-lines]" handle={lines}>
          {({ id, text, timestamp }, index) => (
            <EditableSegment
              segmentId={id}
              timestamp={start ? Math.max(0, timestamp - start) : 0}
              text={text}
              onEdit={edit}
              readOnly={readOnly}
              latest={index === segments.length - 1}
            />
          )}
        </VirtualLines>
      </div>
      {/* Lines that scrolling brings back must not be read out again. */}
      <VisuallyHidden aria-live="polite">{segments.at(-1)?.text}</VisuallyHidden>
    </section>
  )
})

const SCROLL_DELAY_MS = 50
const NEAR_END_PX = 60

/** Keeps the newest line in view, unless someone reads or corrects an older one. */
function useFollowedEnd(
  viewport: { current: HTMLElement | null },
  lines: { current: Virtualizer<HTMLElement, Element> | null },
  count: number,
): () => void {
  const isAtEnd = useRef(true)
  const place = useRef(0)
  useEffect(() => {
    if (count === 0 || !viewport.current) return
    let timer: ReturnType<typeof setTimeout> | undefined
    // It tells at once, for a new line, and then of each other size of the window.
    const observer = new ResizeObserver(() => {
      const isTyping = document.activeElement?.tagName === 'TEXTAREA'
      if (!isAtEnd.current || isTyping) return
      clearTimeout(timer)
      timer = setTimeout(() => lines.current?.scrollToIndex(count - 1, { align: 'end' }), SCROLL_DELAY_MS)
    })
    observer.observe(viewport.current)
    return () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }, [count, lines, viewport])
  return () => {
    if (!viewport.current) return
    const { scrollHeight, scrollTop, clientHeight } = viewport.current
    const isNearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX
    // The end moves away by itself too, while the window gets smaller: only who scrolls up leaves it.
    if (isNearEnd || scrollTop < place.current) isAtEnd.current = isNearEnd
    place.current = scrollTop
  }
}

const { green, blue, orange, purple, red } = vyraPalette.tag
const CONTEXT_TAGS = [
  { key: 'meetings.tag.decision', icon: IconCircleCheck, colour: green },
  { key: 'meetings.tag.todo', icon: IconListCheck, colour: blue },
  { key: 'meetings.tag.agenda', icon: IconTag, colour: orange },
  { key: 'meetings.tag.idea', icon: IconBulb, colour: purple },
  { key: 'meetings.tag.issue', icon: IconAlertTriangle, colour: red },
] as const

interface LiveNotesProps {
  live: LiveRecording
  memos: readonly MeetingMemo[]
  input: string
  readOnly: boolean
}

const LiveNotes = memo(function LiveNotes({ live, memos, input, readOnly }: LiveNotesProps) {
  const { t } = useI18n()
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLUListElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new note is brought into view
  useEffect(() => {
    list.current?.lastElementChild?.scrollIntoView({ block: 'nearest' })
  }, [memos.length])

  const handleMemoKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isImeComposingEvent(event)) return
    event.preventDefault()
    void live.handleAddMemo()
  }
  const putTag = (label: string) => {
    live.handleTagClick(label)
    field.current?.focus()
  }
  return (
    <section aria-label={t('meetings.live.memoTitle')} className={classes.pane}>
      <div className={classes.paneHead}>
        <PhosphorText variant="heading" component="h2">
          {t('meetings.live.memoTitle')}
        </PhosphorText>
        {memos.length > 0 && <PhosphorText variant="meta">{memos.length}</PhosphorText>}
      </div>
      <PhosphorText variant="meta" component="p" className={classes.hint}>
        {t('meetings.live.memoHint')}
      </PhosphorText>
      {!readOnly && (
        <div className={classes.tags}>
          {CONTEXT_TAGS.map(({ key, icon: Icon, colour }) => (
            <TactileBadge key={key} onClick={() => putTag(t(key))}>
              <Icon size={13} color={colour} aria-hidden="true" />
              {t(key)}
            </TactileBadge>
          ))}
        </div>
      )}
      <ul ref={list} className={classes.memos}>
        {memos.map(({ id, timestampMs, content }) => (
          <li key={id}>
            <span className={lineClasses.time}>{formatElapsed(timestampMs)}</span>
            <span>{content}</span>
          </li>
        ))}
      </ul>
      {!readOnly && (
        <TextInput
          ref={field}
          aria-label={t('meetings.live.memoTitle')}
          placeholder={t('meetings.live.memoPlaceholder')}
          value={input}
          onChange={(event) => live.setMemoInput(event.currentTarget.value)}
          onKeyDown={handleMemoKeyDown}
        />
      )}
    </section>
  )
})
