import { type KeyboardEvent, memo, useEffect, useRef, useState } from 'react'
import { formatTranscriptTimestamp, shownSpeaker } from '../../shared/meetings/transcript-lines.ts'
import { useI18n } from '../texts/i18n.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import classes from './lines.module.css'
import { getSpeakerStyle } from './speaker-style.ts'

export interface LineAsSeen {
  text: string
  timestamp: number
}

interface EditableSegmentProps {
  segmentId: string
  /** Milliseconds from the start of the recording. */
  timestamp: number
  text: string
  onEdit: (segmentId: string, text: string, before: LineAsSeen) => void
  /** Lets the recording be heard from the line on. */
  onPlay?: (timestamp: number) => void
  readOnly?: boolean
  speaker?: string
  highlighted?: boolean
  /** The newest line of a running recording, which is read from afar. */
  latest?: boolean
}

/** One line of a transcript, corrected where it stands. */
export const EditableSegment = memo(function EditableSegment(props: EditableSegmentProps) {
  const { segmentId, timestamp, text, onEdit, onPlay, readOnly = false, speaker, highlighted, latest } = props
  const { t } = useI18n()
  /** The line as it was when its editor opened: another may have taken its place in the list since. */
  const [edited, setEdited] = useState<LineAsSeen | null>(null)
  const isEditing = edited !== null
  const shownText = useRef<HTMLSpanElement>(null)
  const returnsFocus = useRef(false)

  useEffect(() => {
    if (isEditing || !returnsFocus.current) return
    returnsFocus.current = false
    shownText.current?.focus({ preventScroll: true })
  }, [isEditing])

  const finish = (draft: string | null, byKey: boolean) => {
    const trimmed = draft?.trim()
    if (edited && trimmed && trimmed !== edited.text) onEdit(segmentId, trimmed, edited)
    returnsFocus.current = byKey
    setEdited(null)
  }
  const opener = readOnly ? {} : openerProps(() => setEdited({ text, timestamp }))

  return (
    <div
      className={classes.line}
      style={speaker ? getSpeakerStyle(speaker) : undefined}
      data-segment-id={segmentId}
      data-timestamp={timestamp}
      data-speaker={speaker ? true : undefined}
      data-highlighted={highlighted || undefined}
      data-latest={latest || undefined}
    >
      {onPlay ? (
        <button type="button" className={classes.time} title={t('history.playAudio')} onClick={() => onPlay(timestamp)}>
          [{formatTranscriptTimestamp(timestamp)}]
        </button>
      ) : (
        <span className={classes.time}>[{formatTranscriptTimestamp(timestamp)}]</span>
      )}
      {speaker && <span className={classes.speaker}>{shownSpeaker(speaker, t)}</span>}
      {edited && !readOnly ? (
        <LineEditor text={edited.text} onDone={finish} />
      ) : (
        <span ref={shownText} {...opener} className={classes.text}>
          {text}
        </span>
      )}
    </div>
  )
})

/** Not a real button, in which text can't be selected. */
function openerProps(open: () => void) {
  return {
    role: 'button',
    tabIndex: 0,
    onClick() {
      if (window.getSelection()?.isCollapsed !== false) open()
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' || isImeComposingEvent(event)) return
      event.preventDefault()
      open()
    },
  }
}

interface LineEditorProps {
  text: string
  /** Null drops what was typed. */
  onDone: (draft: string | null, byKey: boolean) => void
}

function LineEditor({ text, onDone }: LineEditorProps) {
  const { t } = useI18n()
  const [draft, setDraft] = useState(text)
  const isDone = useRef(false)
  const done = (result: string | null, byKey = false) => {
    if (isDone.current) return
    isDone.current = true
    onDone(result, byKey)
  }
  const commit = useRef(() => {})
  commit.current = () => done(draft)

  // Another page, the end of the recording and a quit take the field away without a blur.
  useEffect(() => {
    const finish = () => commit.current()
    window.addEventListener('pagehide', finish)
    return () => {
      window.removeEventListener('pagehide', finish)
      finish()
    }
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposingEvent(event)) return
    if (event.key === 'Escape') {
      event.stopPropagation()
      done(null, true)
    } else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      done(draft, true)
    }
  }
  return (
    <textarea
      ref={(field) => {
        if (field && document.activeElement !== field && !isDone.current) focusAtEnd(field)
      }}
      rows={1}
      aria-label={t('meetings.transcript.editLine')}
      value={draft}
      className={classes.editor}
      onChange={(event) => setDraft(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onBlur={() => done(draft)}
    />
  )
}

function focusAtEnd(field: HTMLTextAreaElement): void {
  field.focus({ preventScroll: true })
  field.setSelectionRange(field.value.length, field.value.length)
}
