/** Between the engine and the process that holds a Whisper model. */
export interface Job {
  id: number
  pcm: Uint8Array
  language: string
  prompt: string
  threads: number
}

export interface Heard {
  language?: string
  /** Times in milliseconds. */
  segments: { text: string; t0: number; t1: number }[]
}

export type Report = { kind: 'loaded' } | { kind: 'heard'; id: number; heard: Heard } | { kind: 'failed'; id: number }
