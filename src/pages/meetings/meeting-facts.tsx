import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import { formatClockTime, formatDayLabel, formatDurationLong } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { meetingStatusLabelKey, meetingStatusTone, shouldShowStatusBadge } from './labels.ts'
import classes from './meetings.module.css'

export function MeetingFacts({ startedAt, durationMs, memoCount }: MeetingSessionListItem) {
  const { t, locale } = useI18n()
  const facts = [
    `${formatDayLabel(startedAt, locale)} ${formatClockTime(startedAt, locale)}`,
    durationMs !== null && formatDurationLong(durationMs, locale),
    memoCount > 0 && t('meetings.memoCount', { count: memoCount }),
  ]
  return <span className={classes.facts}>{facts.filter(Boolean).join(' · ')}</span>
}

export function MeetingStatusBadge({ status }: Pick<MeetingSessionListItem, 'status'>) {
  const { t } = useI18n()
  if (!shouldShowStatusBadge(status)) return null
  return (
    <TactileBadge tone={meetingStatusTone(status)} {...(status === 'recording' && { ledColor: 'red', ledPulse: true })}>
      {t(meetingStatusLabelKey(status))}
    </TactileBadge>
  )
}
