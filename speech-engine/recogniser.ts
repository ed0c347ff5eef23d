export interface Segment {
  text: string
  /** Seconds from the start of the recording. */
  start: number
  end: number
  avg_logprob: number
}

export interface Transcript {
  text: string
  segments: Segment[]
  /** As heard, where the recogniser can tell. */
  language?: string
}

export interface HearingOptions {
  /** A code such as "ko", or "auto". */
  language: string
  /** For "auto": the languages that the person speaks, the likeliest first. */
  languages: string[]
  /** Words that are likely to occur. */
  prompt: string
  leavesOutSilence: boolean
  /** A preview of a recording that goes on. */
  isPartial: boolean
  /** Takes longer and loses less: for recordings that nobody waits for. */
  listensLonger: boolean
  /** Aborted when nobody waits for the answer any more. */
  caller: AbortSignal
}

/** What a model slot holds: something that turns 16 kHz mono 16-bit samples into text. */
export interface Recogniser {
  readonly name: string
  readonly usesGraphicsCard: boolean
  hear(pcm: Buffer, options: HearingOptions): Promise<Transcript>
  close(): void
}
