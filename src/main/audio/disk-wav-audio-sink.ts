import { closeSync, ftruncateSync, mkdirSync, openSync, renameSync, rmSync, statfsSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { whileBusy } from '../system/atomic-file.ts'
import { MAX_WAV_DATA_BYTES, WAV_HEADER_BYTES, writeWavHeader16kMonoPcm16 } from './wav.ts'

export interface WavFinalizeResult {
  readonly saved: boolean
  /** 0 when not saved. */
  readonly pcmByteLength: number
}

/** Left free by the sound, which needs the most room: the transcript has to find some to the end. */
const RESERVED_DISK_BYTES = 32 * 1024 * 1024
const BYTES_BETWEEN_ROOM_CHECKS = 1024 * 1024

const NOT_SAVED: WavFinalizeResult = Object.freeze({ saved: false, pcmByteLength: 0 })

/** While a recording runs, and for good when it was cut off. */
export function partPathOf(wavPath: string): string {
  return `${wavPath}.part`
}

/**
 * Streams a recording to disk as it comes in. Its sound lies in a ".part" file, whole but for the header,
 * until `finalize` makes it a WAV file; nothing but `discard` ever throws sound away. All calls block, so
 * that a recording can be finished while the program ends.
 */
export class DiskWavAudioSink {
  readonly targetWavPath: string
  readonly tempPartPath: string
  #file: number | undefined
  #pcmByteLength = 0
  #nextRoomCheck = 0
  #result: WavFinalizeResult | undefined
  #isDiscarded = false

  constructor(targetWavPath: string) {
    this.targetWavPath = targetWavPath
    this.tempPartPath = partPathOf(targetWavPath)
  }

  get pcmByteLength(): number {
    return this.#pcmByteLength
  }

  /** Puts a chunk behind the sound that is there, at a distance that may grow; silence fills it. */
  write(chunk: Uint8Array, start: number): void {
    if (this.#isDiscarded || this.#result || chunk.length === 0) return
    const total = start + chunk.length
    if (total > MAX_WAV_DATA_BYTES) {
      throw new RangeError(`WAV data size exceeds uint32 RIFF limit (${total} > ${MAX_WAV_DATA_BYTES})`)
    }
    this.#file ??= this.#openPart()
    if (total > this.#nextRoomCheck) {
      requireRoom(this.tempPartPath)
      this.#nextRoomCheck = total + BYTES_BETWEEN_ROOM_CHECKS
    }
    // What is skipped reads as zeros, which is silence.
    writeWhole(this.#file, chunk, WAV_HEADER_BYTES + start)
    this.#pcmByteLength = total
  }

  /** After a failure the sound stays in the ".part" file, and another call tries again. */
  finalize(): WavFinalizeResult {
    if (this.#result) return this.#result
    if (this.#isDiscarded || this.#pcmByteLength === 0) {
      this.#remove()
      this.#result = NOT_SAVED
      return this.#result
    }
    const file = this.#file
    this.#file = undefined
    if (file !== undefined) closeSync(file)
    completeWav(this.targetWavPath, this.#pcmByteLength)
    this.#result = Object.freeze({ saved: true, pcmByteLength: this.#pcmByteLength })
    return this.#result
  }

  discard(): void {
    if (this.#isDiscarded || this.#result) return
    this.#isDiscarded = true
    this.#remove()
  }

  #openPart(): number {
    mkdirSync(dirname(this.targetWavPath), { recursive: true })
    const file = openSync(this.tempPartPath, 'w+')
    try {
      writeWhole(file, Buffer.alloc(WAV_HEADER_BYTES), 0)
      return file
    } catch (thrown) {
      this.#file = file
      this.#remove()
      throw thrown
    }
  }

  #remove(): void {
    const file = this.#file
    this.#file = undefined
    if (file === undefined) return
    ignoreFailure(() => closeSync(file))
    ignoreFailure(() => rmSync(this.tempPartPath, { force: true }))
  }
}

/** Makes a WAV file of a ".part" file, which was left by this run of the program or by one that was killed. */
export function completeWav(wavPath: string, pcmByteLength: number): void {
  const partPath = partPathOf(wavPath)
  const file = openSync(partPath, 'r+')
  try {
    writeWhole(file, writeWavHeader16kMonoPcm16(Buffer.alloc(WAV_HEADER_BYTES), pcmByteLength), 0)
    // A write that failed half-way may have left bytes behind the last whole chunk.
    ftruncateSync(file, WAV_HEADER_BYTES + pcmByteLength)
  } finally {
    closeSync(file)
  }
  whileBusy(() => renameSync(partPath, wavPath))
}

/** A nearly full disk takes a part of what it is given, and says so only by the count. */
function writeWhole(file: number, bytes: Uint8Array, position: number): void {
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, position + written)
  }
}

function requireRoom(path: string): void {
  if (freeBytes(path) >= RESERVED_DISK_BYTES) return
  throw Object.assign(new Error('The disk is almost full'), { code: 'ENOSPC' })
}

function freeBytes(path: string): number {
  try {
    const { bavail, bsize } = statfsSync(path)
    return bavail * bsize
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

function ignoreFailure(work: () => void): void {
  try {
    work()
  } catch {
    // There is nothing left to do about a file that can't be cleaned up.
  }
}
