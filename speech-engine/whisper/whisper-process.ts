import type { ChildProcess } from 'node:child_process'
import { constants, setPriority } from 'node:os'

/** 16 kHz, mono, 16-bit sound, and what helps to understand it. */
export interface Job {
  pcm: Uint8Array
  /** "auto" where it isn't known. */
  language: string
  /** For "auto": those that the person speaks, the likeliest first. */
  languages: string[]
  prompt: string
  /** Whether the person writes Chinese in traditional characters. */
  isTraditional?: boolean
  threads: number
  /** Listens as far as Whisper can, which takes longer and loses less. */
  listensLonger: boolean
  /** A preview of a recording that goes on. */
  isPartial?: boolean
}

export interface HeardSegment {
  text: string
  /** Times in milliseconds. */
  t0: number
  t1: number
  /** How sure Whisper is of the words, where that is known. */
  logprob?: number | null
  /** How many parts of words that is the average of. */
  words?: number
}

export interface Heard {
  language?: string
  /** How sure Whisper is of a language that it found itself. */
  certainty?: number | null
  /** Whether parts of it were in other languages. */
  isMixed?: boolean
  /** How likely it is that nobody spoke, as far as Whisper can tell. */
  noSpeech?: number | null
  segments: HeardSegment[]
}

/** Whisper goes on in the characters that it has read before, and mixes both kinds where there are none. */
export function promptFor({ prompt, isTraditional }: Job, language: string): string {
  if (language !== 'zh') return prompt
  return `${isTraditional ? '以下是國語的句子。' : '以下是普通话的句子。'}${prompt}`
}

/** What was heard in a part of a recording, with the times of the whole. */
export function later(heard: Heard, startMs: number): Heard {
  const segments = heard.segments.map((segment) => ({ ...segment, t0: segment.t0 + startMs, t1: segment.t1 + startMs }))
  return { ...heard, segments }
}

/** The parts of a recording as one, which is in the language that it begins with. */
export function joined([first = { segments: [] }, ...others]: Heard[]): Heard {
  if (others.length === 0) return first
  const all = [first, ...others]
  return {
    ...first,
    isMixed: true,
    noSpeech: Math.min(...all.map(({ noSpeech }) => noSpeech ?? 0)),
    segments: all.flatMap(({ segments }) => segments),
  }
}

/** A process that holds one model, so that it can be ended at any time and a fault takes only itself along. */
export interface WhisperProcess {
  readonly hasEnded: boolean
  readonly usesGraphicsCard: boolean
  /** What it has taken of all processors together, where that is known. */
  readonly processorMs?: number
  transcribe(job: Job, caller: AbortSignal): Promise<Heard>
  end(): void
}

export class WhisperEnded extends Error {}

/** For a file that no other build of Whisper would understand either. */
export class UnreadableModel extends Error {}

export interface StartOptions {
  /** To everything else on the machine. */
  givesWay: boolean
  /** Ends it when its start has taken too long. */
  signal?: AbortSignal
}

export function giveWay({ pid }: ChildProcess): void {
  if (pid) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL)
}

/** Whisper tells on standard error what it does; most of it is of no interest. */
export function listen(child: ChildProcess) {
  let text = ''
  child.stderr?.setEncoding('utf8').on('data', (part: string) => {
    text = (text + part).slice(-20_000)
  })
  return {
    text: () => text,
    lastFault: () =>
      text
        .split('\n')
        .findLast((line) => /fail|error|invalid|bad/i.test(line))
        ?.trim() ?? 'no reason given',
  }
}
