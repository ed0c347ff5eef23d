import { EventEmitter } from 'node:events'
import type { CaptionEvents } from '../../captions/caption-service.ts'
import { MeetingModeService } from '../../meetings/meeting-mode-service.ts'
import { updateTitle } from '../../meetings/meeting-records.ts'
import { steadyNow } from '../../system/steady-clock.ts'

class SpokenCaptions extends EventEmitter<CaptionEvents> {
  #state: 'inactive' | 'active' = 'inactive'
  readonly unwrittenMs = 0
  readonly bufferedMs = 0
  getState = () => this.#state
  async start(): Promise<void> {
    this.#state = 'active'
  }
  async stop(): Promise<null> {
    this.#state = 'inactive'
    return null
  }
}

const captions = new SpokenCaptions()

/** Records what is said to it as text, without a microphone. */
export const meetings = new MeetingModeService({
  captions: () => captions,
  microphone: () => ({ onChunk: () => () => {}, start: async () => {}, stop: async () => {} }),
})

/** Stores what was said so far as well, which goes to the server with the name. */
export function nameRunningMeeting(title: string): void {
  const session = meetings.getLiveSession()
  const line = session?.segments.at(-1)
  if (!session || !line) return
  meetings.correctLine(session.sessionId, line.id, line.text)
  updateTitle(session.sessionId, title)
}

export function say(text: string): void {
  captions.emit('segment', { id: text, text, timestamp: steadyNow(), isFinal: true })
}
