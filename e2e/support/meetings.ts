import { openRecords } from './records.ts'

interface SampleMeeting {
  title: string | null
  status?: 'completed' | 'error' | 'processing'
  errorMessage?: string
  transcript?: string
  minutesAgo?: number
  durationMs?: number
  memos?: { content: string; timestampMs: number }[]
  documents?: { title: string; content: string }[]
}

/** Writes meetings as earlier runs of the program would have left them. Answers their ids. */
export function writeMeetings(dataFolder: string, meetings: readonly SampleMeeting[]): string[] {
  const database = openRecords(dataFolder)
  const insertMeeting = database.prepare(
    `INSERT INTO meeting_sessions
     (id, title, status, error_message, raw_transcript, started_at, ended_at, duration_ms, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const insertMemo = database.prepare(
    'INSERT INTO meeting_memos (id, session_id, content, timestamp_ms, created_at) VALUES (?, ?, ?, ?, ?)',
  )
  const insertDocument = database.prepare(
    `INSERT INTO meeting_documents (id, session_id, template_type, title, content, created_at, updated_at)
     VALUES (?, ?, 'minutes', ?, ?, ?, ?)`,
  )
  const ids = database.transaction(() =>
    meetings.map((meeting) => {
      const { title, status = 'completed', durationMs = 2_700_000, minutesAgo = 60 } = meeting
      const id = crypto.randomUUID()
      const start = Date.now() - minutesAgo * 60_000
      insertMeeting.run(
        ...[id, title, status, meeting.errorMessage ?? null, meeting.transcript ?? null],
        ...[start, start + durationMs, durationMs, start, start],
      )
      for (const { content, timestampMs } of meeting.memos ?? []) {
        insertMemo.run(crypto.randomUUID(), id, content, timestampMs, start)
      }
      for (const [place, document] of (meeting.documents ?? []).entries()) {
        insertDocument.run(crypto.randomUUID(), id, document.title, document.content, start + place, start + place)
      }
      return id
    }),
  )()
  database.close()
  return ids
}
