import { cutText } from '../../../shared/cut-text.ts'
import type { MeetingMemo, MeetingSessionDetail } from '../../../shared/meetings/meetings.ts'
import { minutesToMarkdown, readMinutes } from '../../../shared/meetings/minutes.ts'
import { formatTranscriptTimestamp, withShownSpeakers } from '../../../shared/meetings/transcript-lines.ts'
import { regionalLocale } from '../../../shared/texts/regional-locale.ts'
import type { TextKey, Translate } from '../../../shared/texts/text-key.ts'
import { localDayKey } from '../../../shared/time/day-key.ts'
import { configGet } from '../../settings/config-service.ts'
import { systemLanguages } from '../../system/system-languages.ts'

const MAX_TITLE_LENGTH = 50

const two = (value: number) => String(value).padStart(2, '0')

/** Empty for a time that isn't one. */
export function formatDateFile(time: number): string {
  const date = new Date(time)
  return isTime(date) ? `${localDayKey(date)}_${two(date.getHours())}${two(date.getMinutes())}` : ''
}

export function formatDateRange(startedAt: number, endedAt: number | null): string {
  const start = new Date(startedAt)
  if (!isTime(start)) return ''
  const language = configGet('language')
  if (language !== 'ko') {
    const format = new Intl.DateTimeFormat(regionalLocale(language, systemLanguages()), {
      dateStyle: 'long',
      timeStyle: 'short',
    })
    return format.formatRange(start, endedAt ?? startedAt)
  }
  const from = `${localDayKey(start)} ${two(start.getHours())}:${two(start.getMinutes())}`
  const end = new Date(endedAt ?? Number.NaN)
  return isTime(end) ? `${from} ~ ${end.getHours()}:${two(end.getMinutes())}` : from
}

export function durationInMinutes(durationMs: number | null): number {
  return Math.round((durationMs ?? 0) / 60_000)
}

/** A title as a part of a file name. */
export function titleForFile(title: string): string {
  return cutText(title.replace(/[/\\?%*:|"<>]/g, '-'), MAX_TITLE_LENGTH)
}

/** What the meeting's page shows as its summary; other devices may keep it only in parts. */
export function minutesOf({ minutesMarkdown, minutes }: MeetingSessionDetail, t: Translate): string {
  if (minutesMarkdown?.trim()) return minutesMarkdown
  const parts = readMinutes(minutes)
  return parts ? minutesToMarkdown(parts, t) : ''
}

export function buildExportMarkdown(meeting: MeetingSessionDetail, t: Translate): string {
  const { title, startedAt, endedAt, durationMs, sttModel, llmModel, rawTranscript, memos } = meeting
  const fact = (label: TextKey, value: string) => `- ${t('common.labelled', { label: `**${t(label)}**`, value })}`
  const lines = [
    `# ${t('meetings.file.minutes')} — ${title ?? t('meeting.untitled')}`,
    '',
    fact('meetings.file.date', formatDateRange(startedAt, endedAt)),
    fact('meetings.file.duration', t('meetings.file.minutesLong', { count: durationInMinutes(durationMs) })),
    fact('meetings.file.sttModel', sttModel ?? '-'),
    fact('meetings.file.llmModel', llmModel ?? '-'),
    ...['', '---', ''],
    minutesOf(meeting, t) || t('meetings.file.noMinutes'),
    ...['', '---', ''],
    ...memoTable(memos, t),
    ...['', '---', ''],
    ...[`## ${t('meetings.file.fullTranscript')}`, ''],
    withShownSpeakers(rawTranscript ?? '', t) || t('meetings.file.none'),
  ]
  return `${lines.join('\n')}\n`
}

function memoTable(memos: readonly MeetingMemo[], t: Translate): string[] {
  if (memos.length === 0) return ['']
  // A line break would end the row, and a bar the cell.
  const cell = (text: string) => text.replace(/\s*\r?\n\s*/g, ' ').replaceAll('|', '\\|')
  return [
    ...[
      `## ${t('meetings.file.notes')}`,
      '',
      `| ${t('meetings.file.time')} | ${t('meetings.file.note')} |`,
      '|------|------|',
    ],
    ...memos.map(({ timestampMs, content }) => `| ${formatTranscriptTimestamp(timestampMs)} | ${cell(content)} |`),
  ]
}

function isTime(date: Date): boolean {
  return !Number.isNaN(date.getTime())
}
