import type { MeetingSessionStatus } from '../../shared/meetings/meetings.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { formatDurationClockFromMs } from '../../shared/time/duration-clock.ts'

export function formatElapsed(milliseconds: number): string {
  return formatDurationClockFromMs(milliseconds, { padMinutes: true, showHours: true })
}

const STATUS_LABELS: Partial<Record<string, TextKey>> = {
  recording: 'meetings.status.recording',
  processing: 'meetings.status.processing',
  error: 'meetings.status.error',
}

export function meetingStatusLabelKey(status: MeetingSessionStatus): TextKey {
  return STATUS_LABELS[status] ?? 'meetings.status.completed'
}

export function shouldShowStatusBadge(status: MeetingSessionStatus): boolean {
  return status !== 'completed'
}

export function meetingStatusTone(status: MeetingSessionStatus): 'error' | 'warning' | 'default' {
  if (status === 'recording' || status === 'error') return 'error'
  return status === 'processing' ? 'warning' : 'default'
}
