import type { MeetingMemo, MeetingSessionDetail } from '../../shared/meetings/meetings.ts'
import { formatTranscriptTimestamp } from '../../shared/meetings/transcript-lines.ts'
import { localDayKey } from '../../shared/time/day-key.ts'

export const UNTITLED_MEETING = '무제 회의'
export const NO_MINUTES = '회의록이 생성되지 않았습니다.'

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
  const from = `${localDayKey(start)} ${two(start.getHours())}:${two(start.getMinutes())}`
  const end = new Date(endedAt ?? Number.NaN)
  return isTime(end) ? `${from} ~ ${end.getHours()}:${two(end.getMinutes())}` : from
}

export function durationInMinutes(durationMs: number | null): number {
  return Math.round((durationMs ?? 0) / 60_000)
}

/** A title as a part of a file name. */
export function titleForFile(title: string): string {
  return title.replace(/[/\\?%*:|"<>]/g, '-').slice(0, MAX_TITLE_LENGTH)
}

export function buildExportMarkdown(meeting: MeetingSessionDetail): string {
  const { title, startedAt, endedAt, durationMs, sttModel, llmModel, minutesMarkdown, rawTranscript, memos } = meeting
  const lines = [
    `# 회의록 — ${title ?? UNTITLED_MEETING}`,
    '',
    `- **일시**: ${formatDateRange(startedAt, endedAt)}`,
    `- **소요 시간**: ${durationInMinutes(durationMs)}분`,
    `- **STT 모델**: ${sttModel ?? '-'}`,
    `- **LLM 모델**: ${llmModel ?? '-'}`,
    ...['', '---', ''],
    minutesMarkdown ?? NO_MINUTES,
    ...['', '---', ''],
    ...memoTable(memos),
    ...['', '---', ''],
    ...['## 원문 전사', ''],
    rawTranscript ?? '(없음)',
  ]
  return `${lines.join('\n')}\n`
}

function memoTable(memos: readonly MeetingMemo[]): string[] {
  if (memos.length === 0) return ['']
  // A line break would end the row, and a bar the cell.
  const cell = (text: string) => text.replace(/\s*\r?\n\s*/g, ' ').replaceAll('|', '\\|')
  return [
    ...['## 참석자 메모', '', '| 시간 | 메모 |', '|------|------|'],
    ...memos.map(({ timestampMs, content }) => `| ${formatTranscriptTimestamp(timestampMs)} | ${cell(content)} |`),
  ]
}

function isTime(date: Date): boolean {
  return !Number.isNaN(date.getTime())
}
