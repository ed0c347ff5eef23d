import { and, eq, isNotNull } from 'drizzle-orm'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { cutStretches, type Stretch, withoutEmptyGaps } from '../../shared/meetings/recording-gaps.ts'
import { insertTranscriptLines, type TranscriptLine } from '../../shared/meetings/transcript-lines.ts'
import { calculateRMS, VOICE_RMS } from '../audio/audio-level.ts'
import { findCut } from '../audio/speech-pauses.ts'
import { BYTES_PER_MS } from '../audio/wav.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'
import { type ChunkSpeech, ChunkTranscriber } from '../file-transcription/chunk-transcriber.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { configGet } from '../settings/config-service.ts'
import { letSpeakerGoFirst } from '../speech/speaker-first.ts'
import { getLogger } from '../system/logger.ts'
import { completeSound, readSound } from './meeting-audio.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { findMeeting, type MeetingRow } from './meeting-records.ts'
import { updateMeeting } from './recording/recording-rows.ts'

/** A dictation that comes meanwhile waits no longer than for this much. */
const PIECE_MS = 15_000
const RETRY_MS = 300_000

const log = getLogger('MeetingModeService')

interface Dependencies {
  /** Whether nobody needs the recogniser for what is being said now. */
  isFree(): boolean
  speech?: ChunkSpeech
}

/**
 * Writes down what the live captions of a recording couldn't, because the recogniser hung or the program ended:
 * from the recording's sound, as an imported file is. Each piece is stored at once, so that it can be cut off anywhere.
 */
export class MissingWords {
  readonly #isFree: () => boolean
  readonly #speech: ChunkSpeech | undefined
  #run: Promise<void> | undefined
  #retry: NodeJS.Timeout | undefined

  constructor({ isFree, speech }: Dependencies) {
    this.#isFree = isFree
    this.#speech = speech
    onAccountScopeChanged(() => this.writeSoon())
  }

  /** What fails is tried again later. */
  writeSoon(): void {
    this.write().catch((thrown) => log.warn(`빠진 전사 보완 실패: ${causeOf(thrown)}`))
  }

  /** For someone who waits for it. */
  async writeNow(): Promise<void> {
    if (!this.#isFree()) throw new VyraError(ErrorCode.MeetingAlreadyRecording, 'Speech recognition is in use')
    await this.write()
  }

  /** Answers when nothing is missing any more, or when somebody speaks who comes first. */
  write(): Promise<void> {
    clearTimeout(this.#retry)
    this.#run ??= this.#writeAll().finally(() => {
      this.#run = undefined
      if (findIncomplete().length > 0) this.#retry = setTimeout(() => this.writeSoon(), RETRY_MS).unref()
    })
    return this.#run
  }

  async #writeAll(): Promise<void> {
    // A meeting tells that it is over just before it lets go of the recogniser.
    await Promise.resolve()
    const failures: unknown[] = []
    const done = new Set<string>()
    const findNext = () => findIncomplete().find(({ id }) => !done.has(id))
    // Looked up each time: another meeting may have ended meanwhile, or another account's database been opened.
    for (let meeting = findNext(); meeting; meeting = findNext()) {
      const { id } = meeting
      done.add(id)
      try {
        while (this.#isFree() && (await writePiece(id, this.#speech)));
      } catch (thrown) {
        // Sound that no recogniser can bear must not keep the words of the other meetings.
        failures.push(thrown)
      }
    }
    if (failures.length > 0) throw failures[0]
  }
}

function findIncomplete(): MeetingRow[] {
  const { status, gaps } = meetingSessions
  const marked = getDatabase()
    .select()
    .from(meetingSessions)
    .where(and(eq(status, 'completed'), isNotNull(gaps)))
    .all()
  return marked.filter((meeting) => meeting.gaps?.words)
}

/** Answers whether there was one. */
async function writePiece(meetingId: string, speech: ChunkSpeech | undefined): Promise<boolean> {
  const [stretch] = findMeeting(meetingId)?.gaps?.words ?? []
  if (!stretch) return false
  const [from, to] = cutStretches([stretch], completeSound(meetingId))[0] ?? [stretch[1], stretch[1]]
  let end = Math.min(to, from + PIECE_MS)
  const lines: TranscriptLine[] = []
  if (end > from) {
    const pcm = await readSound(meetingId, from, end)
    if (end < to) end = from + findCut(pcm) / BYTES_PER_MS
    const piece = pcm.subarray(0, Math.round(end - from) * BYTES_PER_MS)
    if (hasVoice(piece)) {
      await letSpeakerGoFirst()
      lines.push(...(await recognise(piece, from, speech)))
    }
  }
  store(meetingId, [stretch[0], end < to ? end : stretch[1]], lines)
  return true
}

const LEVEL_BYTES = 100 * BYTES_PER_MS

function hasVoice(pcm: Uint8Array): boolean {
  for (let start = 0; start < pcm.length; start += LEVEL_BYTES) {
    if (calculateRMS(pcm.subarray(start, start + LEVEL_BYTES)) >= VOICE_RMS) return true
  }
  return false
}

async function recognise(pcm: Uint8Array, fromMs: number, speech?: ChunkSpeech): Promise<TranscriptLine[]> {
  // One for each piece: it makes whole sentences of all that it hears, and those before are stored already.
  const transcriber = new ChunkTranscriber(configGet('sttLanguage'), speech)
  const text = await transcriber.add(pcm, fromMs / 1000, `${Math.round(fromMs / 1000)}s`)
  const spoken = transcriber.segments.length > 0 ? transcriber.segments : [{ start: fromMs / 1000, text }]
  return spoken
    .filter((segment) => segment.text.trim())
    .map((segment) => ({ timestampMs: segment.start * 1000, timed: true, speaker: null, text: segment.text.trim() }))
}

function store(meetingId: string, done: Stretch, lines: readonly TranscriptLine[]): void {
  getDatabase().transaction(() => {
    // Read again: the user may have corrected it meanwhile, or deleted it.
    const meeting = findMeeting(meetingId)
    if (!meeting) return
    const { rawTranscript, editedTranscript, gaps } = meeting
    const words = (gaps?.words ?? []).map(([from, to]): Stretch => [from === done[0] ? done[1] : from, to])
    updateMeeting(meetingId, {
      gaps: withoutEmptyGaps({ ...gaps, words: cutStretches(words, Number.POSITIVE_INFINITY) }),
      ...(lines.length > 0 && {
        rawTranscript: insertTranscriptLines(rawTranscript, lines),
        ...(editedTranscript && { editedTranscript: insertTranscriptLines(editedTranscript, lines) }),
      }),
    })
    syncQueue.pushOne('meetings', meetingId, ['rawTranscript', 'editedTranscript'])
  })
  safeSendToRenderer('app:dataChanged', { type: 'meeting-changed', sessionId: meetingId })
}

let service: MissingWords | undefined

export function getMissingWords(): MissingWords {
  if (!service) {
    const [meetings, captions] = [getMeetingModeService(), getCaptionService()]
    const created = new MissingWords({
      isFree: () => meetings.getState() === 'idle' && captions.getState() === 'inactive',
    })
    meetings.on('state-changed', (state) => {
      if (state === 'idle') created.writeSoon()
    })
    service = created
  }
  return service
}
