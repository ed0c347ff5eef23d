import { Textarea } from '@mantine/core'
import { IconSparkles } from '@tabler/icons-react'
import { useEffect, useRef, useState } from 'react'
import type { MeetingMemo } from '../../../shared/meetings/meetings.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { useExclusive } from '../../ui/use-exclusive.ts'
import { defaultDraftStorage } from '../drafts.ts'
import { formatElapsed } from '../labels.ts'
import lineClasses from '../lines.module.css'
import { findNotepadMemo, keepAsMemo, loadNotepad, saveNotepad } from '../notepad.ts'
import classes from './detail.module.css'
import { SectionTitle } from './section-title.tsx'

interface MeetingNotesTabProps {
  sessionId: string
  recordedMemos: readonly MeetingMemo[]
  enhancing: boolean
  onEnhance: (notes: string) => void
  onMemosChanged: (memos: readonly MeetingMemo[]) => void
}

export function MeetingNotesTab(props: MeetingNotesTabProps) {
  const { sessionId, recordedMemos, enhancing, onEnhance, onMemosChanged } = props
  const { t } = useI18n()
  /** Until it is a note of the meeting, which another device may change as well. */
  const [written, setWritten] = useState(() => loadNotepad(defaultDraftStorage(), sessionId) || null)
  const notes = written ?? findNotepadMemo(defaultDraftStorage(), sessionId, recordedMemos)?.content ?? ''
  const [hasFailed, setHasFailed] = useState(false)
  const { exclusively } = useExclusive()

  const write = (text: string) => {
    setWritten(text)
    setHasFailed(!saveNotepad(defaultDraftStorage(), sessionId, text))
  }
  const leave = () =>
    exclusively(async () => {
      if (written === null) return
      const memos = await keepAsMemo(defaultDraftStorage(), sessionId, written, recordedMemos)
      if (!memos) return
      onMemosChanged(memos)
      setWritten((latest) => (latest === written ? null : latest))
      setHasFailed(false)
    })
  const latestLeave = useRef(leave)
  latestLeave.current = leave
  // A shortcut to another page takes the field away without a blur.
  useEffect(() => () => void latestLeave.current(), [])

  return (
    <>
      {recordedMemos.length > 0 && (
        <section className={classes.recorded}>
          <SectionTitle title={t('meetings.notes.recordedTitle')} />
          <ul>
            {recordedMemos.map(({ id, timestampMs, content }) => (
              <li key={id}>
                <span className={lineClasses.time}>{formatElapsed(timestampMs)}</span>
                <span className={classes.plainText}>{content}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
      <SectionTitle
        title={t('meetings.notes.padTitle')}
        action={
          <PhysicalButton
            size="sm"
            leftSection={<IconSparkles size={15} />}
            disabled={enhancing || !notes.trim()}
            onClick={() => onEnhance(notes)}
          >
            {t(enhancing ? 'meetings.notes.enhancing' : 'meetings.notes.enhance')}
          </PhysicalButton>
        }
      />
      <div className={classes.hints}>
        {hasFailed ? (
          <span role="alert" className={classes.error}>
            {t('meetings.notes.saveFailed')}
          </span>
        ) : (
          <PhosphorText variant="meta">{t('meetings.notes.padHint')}</PhosphorText>
        )}
        <PhosphorText variant="meta">{t('meetings.notes.enhanceHint')}</PhosphorText>
      </div>
      <Textarea
        autosize
        minRows={10}
        aria-label={t('meetings.notes.padTitle')}
        placeholder={t('meetings.notes.placeholder')}
        value={notes}
        onChange={(event) => write(event.currentTarget.value)}
        onBlur={() => void leave()}
      />
    </>
  )
}
