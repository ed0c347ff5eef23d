import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import {
  buildConvertToWavArgs,
  buildExtractChunkArgs,
  estimateWavDurationSec,
  explainFailedConversion,
  type FfmpegRun,
  runFfmpeg,
} from './ffmpeg-media.ts'
import { AFCONVERT, buildMacConversion, readSound, straightenWav } from './mac-media.ts'

const LOGGED_DIAGNOSTICS = 500
const TEMP_PREFIX = 'vyra-ft-'
/** Longer than any job takes, since another run of the program may be at work. */
const ABANDONED_MS = 86_400_000

const log = getLogger('FileTranscriptionService')

/** A cancelled job goes on for a moment beside its successor: it touches nothing but its own. */
export interface FileTranscriptionJob {
  id: string
  tempFolder: string
  cancelled: boolean
  /** Fails when the job is cancelled, for whoever waits for something that can't be interrupted. */
  cancellation: PromiseWithResolvers<never>
  processes: Set<ChildProcess>
}

export function beginJob(): FileTranscriptionJob {
  const id = randomUUID()
  const cancellation = Promise.withResolvers<never>()
  cancellation.promise.catch(() => {})
  return { id, tempFolder: join(tmpdir(), TEMP_PREFIX + id), cancelled: false, cancellation, processes: new Set() }
}

/** A run that was killed leaves the sound of its file behind, which can be gigabytes of somebody's talk. */
export async function removeAbandoned(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(TEMP_PREFIX)) continue
    const folder = join(tmpdir(), name)
    try {
      if (Date.now() - (await stat(folder)).mtimeMs > ABANDONED_MS) await rm(folder, { recursive: true, force: true })
    } catch (thrown) {
      // Other users of the machine have theirs in the same place.
      log.debug(`Failed to cleanup temp dir: ${causeOf(thrown)}`)
    }
  }
}

export const cancelled = () => new VyraError(ErrorCode.FileTranscriptionCancelled, 'Transcription cancelled')

export function stopIfCancelled(job: FileTranscriptionJob): void {
  if (job.cancelled) throw cancelled()
}

export async function convert(job: FileTranscriptionJob, ffmpeg: string, source: string, wav: string): Promise<void> {
  const isMacs = ffmpeg === AFCONVERT
  const args = (isMacs ? buildMacConversion : buildConvertToWavArgs)(source, wav)
  log.info(`ffmpeg convert: ${ffmpeg} ${args.join(' ')}`)
  const { code, diagnostics } = await runFor(job, ffmpeg, args, 'ffmpeg error')
  if (code === 0) {
    if (isMacs) await straightenWav(wav)
    return
  }
  log.error(`ffmpeg failed (code ${code}):`, diagnostics.slice(-LOGGED_DIAGNOSTICS))
  const reason = explainFailedConversion(diagnostics)
  const error = new VyraError(ErrorCode.FileTranscriptionFFmpegFailed, `ffmpeg exited with code ${code}: ${reason}`)
  throw reason.startsWith('No space') ? error.because('error.diskFull') : error
}

export async function readDuration(wav: string): Promise<number> {
  try {
    return estimateWavDurationSec((await stat(wav)).size)
  } catch {
    throw new VyraError(ErrorCode.FileTranscriptionFFmpegFailed, 'Cannot determine audio duration')
  }
}

export async function extractChunk(
  job: FileTranscriptionJob,
  ffmpeg: string,
  wav: string,
  startSec: number,
): Promise<Uint8Array> {
  if (ffmpeg === AFCONVERT) return readSound(wav, startSec)
  const { code, output } = await runFor(job, ffmpeg, buildExtractChunkArgs(wav, startSec), 'ffmpeg chunk error')
  if (code === 0 || output.length > 0) return output
  throw new VyraError(ErrorCode.FileTranscriptionChunkFailed, `Chunk extraction failed at ${startSec}s`)
}

async function runFor(job: FileTranscriptionJob, ffmpeg: string, args: string[], failure: string): Promise<FfmpegRun> {
  try {
    return await runFfmpeg(ffmpeg, args, (child) => {
      job.processes.add(child)
      const forget = () => job.processes.delete(child)
      child.once('close', forget)
      child.once('error', forget)
      if (job.cancelled) killAll(job)
    })
  } catch (thrown) {
    const error = errorFrom(thrown, ErrorCode.FileTranscriptionFFmpegFailed, failure)
    throw (thrown as NodeJS.ErrnoException).code === 'ENOENT' ? error.because('error.ffmpegMissing') : error
  } finally {
    stopIfCancelled(job)
  }
}

/** At once: one that is asked to end first finishes what it writes. */
export function killAll({ processes }: FileTranscriptionJob): void {
  for (const child of processes) {
    try {
      child.kill('SIGKILL')
    } catch (thrown) {
      log.warn(`ffmpeg kill failed: ${causeOf(thrown)}`)
    }
  }
}
