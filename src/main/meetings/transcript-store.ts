import { createHash } from 'node:crypto'
import { eq } from 'drizzle-orm'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'

export interface TranscriptRevision {
  raw: string | null
  edited: string | null
  /** Changes with either text. */
  revision: string
}

type TranscriptWriteResult = 'not-found' | 'conflict' | 'ok'

interface MeetingTranscriptStore {
  read(id: string): TranscriptRevision | null
  /** With a base, only on top of the texts that the base was read from. */
  writeEdited(id: string, text: string, baseRevision?: string): TranscriptWriteResult
}

interface TranscriptRowAccess {
  readRow(id: string): { rawTranscript: string | null; editedTranscript: string | null } | undefined
  writeEdited(id: string, text: string, now: number): void
  onWritten(id: string): void
}

function transcriptRevision(raw: string | null, edited: string | null): string {
  return createHash('sha256')
    .update(JSON.stringify([raw, edited]))
    .digest('hex')
}

/** What a rewrite starts from: an emptied transcript counts as edited. */
export function transcriptBase({ raw, edited }: TranscriptRevision): string | null {
  return edited ?? raw
}

function createTranscriptStore(access: TranscriptRowAccess): MeetingTranscriptStore {
  const read = (id: string): TranscriptRevision | null => {
    const row = access.readRow(id)
    if (!row) return null
    const { rawTranscript: raw, editedTranscript: edited } = row
    return { raw, edited, revision: transcriptRevision(raw, edited) }
  }
  return {
    read,
    writeEdited(id, text, baseRevision) {
      const current = read(id)
      if (!current) return 'not-found'
      if (baseRevision !== undefined && baseRevision !== current.revision) return 'conflict'
      access.writeEdited(id, text, Date.now())
      access.onWritten(id)
      return 'ok'
    },
  }
}

export const meetingTranscripts = createTranscriptStore({
  readRow: (id) =>
    getDatabase()
      .select({ rawTranscript: meetingSessions.rawTranscript, editedTranscript: meetingSessions.editedTranscript })
      .from(meetingSessions)
      .where(eq(meetingSessions.id, id))
      .get(),
  writeEdited: (id, editedTranscript, updatedAt) =>
    void getDatabase()
      .update(meetingSessions)
      .set({ editedTranscript, updatedAt })
      .where(eq(meetingSessions.id, id))
      .run(),
  onWritten: (id) => syncQueue.pushOne('meetings', id, ['editedTranscript']),
})
