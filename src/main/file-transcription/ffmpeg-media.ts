import { type ChildProcess, spawn } from 'node:child_process'
import { toNamespacedPath } from 'node:path'
import { AUDIO_FORMAT } from '../../shared/constants.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND, WAV_HEADER_BYTES } from '../audio/wav.ts'

/** As much as Whisper listens to at once. */
export const CHUNK_DURATION_SEC = 30
/** Of the text that a long run prints, only the newest matters. */
const DIAGNOSTICS_LIMIT = 1_000_000

const SPEECH_AUDIO = ['-ar', String(AUDIO_FORMAT.SAMPLE_RATE), '-ac', String(AUDIO_FORMAT.CHANNELS)]

/** By content, not by name: a playlist that is called a recording would have ffmpeg send requests to wherever it says. */
const RECORDINGS = 'mov,matroska,ogg,mp3,wav,w64,flac,aac,avi,asf,mpegts,mpeg,aiff,caf,amr'

/** Windows gives other programs no file by a name of more than 260 characters without it. */
const longPath = toNamespacedPath

export function buildConvertToWavArgs(source: string, wav: string): string[] {
  // Nothing but the sound, so that the file's size tells its length.
  const bare = ['-map_metadata', '-1', '-fflags', '+bitexact']
  const sound = ['-format_whitelist', RECORDINGS, '-i', longPath(source), ...SPEECH_AUDIO, '-sample_fmt', 's16']
  return [...sound, ...bare, '-y', longPath(wav)]
}

export function buildExtractChunkArgs(wav: string, startSec: number): string[] {
  const range = ['-ss', String(startSec), '-t', String(CHUNK_DURATION_SEC)]
  return [...range, '-i', longPath(wav), ...SPEECH_AUDIO, '-f', 's16le', '-acodec', 'pcm_s16le', 'pipe:1']
}

/** Of a converted file: what programs print about one may be a text that somebody wrote into it. */
export function estimateWavDurationSec(fileBytes: number): number {
  return Math.max(0, (fileBytes - WAV_HEADER_BYTES) / PCM16_MONO_16K_BYTES_PER_SECOND)
}

/** How many more chunks there will be at least: they end at pauses, before their full length. */
export function countChunks(durationSec: number): number {
  return Math.ceil(Math.max(0, durationSec) / CHUNK_DURATION_SEC)
}

export interface FfmpegRun {
  /** A signal's name where one has ended it. */
  code: number | string | null
  output: Buffer
  diagnostics: string
}

/** Rejects only when the program can't be started; `onStarted` gets the process to end it early. */
export function runFfmpeg(
  executable: string,
  args: string[],
  onStarted: (process: ChildProcess) => void,
): Promise<FfmpegRun> {
  return new Promise((resolve, reject) => {
    const child = spawn(executable, args, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true })
    const output: Buffer[] = []
    let diagnostics = ''
    child.once('error', reject)
    child.stdin.on('error', () => {})
    child.stdout.on('data', (piece: Buffer) => output.push(piece))
    child.stderr.setEncoding('utf8').on('data', (piece: string) => {
      diagnostics = (diagnostics + piece).slice(-DIAGNOSTICS_LIMIT)
    })
    child.once('close', (code, signal) => resolve({ code: code ?? signal, output: Buffer.concat(output), diagnostics }))
    onStarted(child)
  })
}

/** What a user can do something about. */
export function explainFailedConversion(diagnostics: string): string {
  const [known] = /No space left on device|Permission denied/.exec(diagnostics) ?? []
  return known ?? 'no sound found that can be read'
}
