/**
 * Records a file in the microphone's place: writes its audio to standard output at the pace of
 * speech, then silence, until it is killed, and says when each begins. It takes the recorder's arguments and needs
 * none of them.
 * Removing the file unplugs the microphone.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

const BYTES_PER_SECOND = 32_000
/** What the recorder's own buffer holds. */
const CHUNK_BYTES = 1_024

const file = process.env.MICROPHONE_WAV ?? ''
/** Above 1, an hour's recording takes less than an hour. */
const speed = Number(process.env.MICROPHONE_SPEED) || 1

if (!existsSync(file)) {
  process.stderr.write(`MICROPHONE_WAV names no file: ${file}\n`)
  process.exit(2)
}
const audio = readAudio(file)
let written = 0
let isSilent = false

process.stdout.on('error', () => process.exit(0))
setInterval(() => {
  if (!existsSync(file)) {
    process.stderr.write('The input device is gone\n')
    process.exit(1)
  }
  // Counted from the start of this process: a real recorder listens at once.
  const due = (performance.now() / 1000) * BYTES_PER_SECOND * speed
  if (written === 0) process.stderr.write('The recording begins\n')
  for (; written + CHUNK_BYTES <= due; written += CHUNK_BYTES) process.stdout.write(chunkAt(written))
  if (isSilent || written < audio.length) return
  isSilent = true
  process.stderr.write('The recording has been played\n')
}, 10)

function chunkAt(offset: number): Buffer {
  const chunk = Buffer.alloc(CHUNK_BYTES)
  audio.subarray(offset, offset + CHUNK_BYTES).copy(chunk)
  return chunk
}

/** 16 kHz mono 16-bit audio; the real SoX converts whatever isn't that already. */
function readAudio(path: string): Buffer {
  const bytes = readFileSync(path)
  const isPlain =
    bytes.toString('latin1', 0, 4) === 'RIFF' &&
    bytes.toString('latin1', 12, 16) === 'fmt ' &&
    bytes.readUInt16LE(20) === 1 &&
    bytes.readUInt16LE(22) === 1 &&
    bytes.readUInt32LE(24) === 16_000 &&
    bytes.readUInt16LE(34) === 16 &&
    bytes.toString('latin1', 36, 40) === 'data'
  if (isPlain) return bytes.subarray(44, 44 + bytes.readUInt32LE(40))
  const format = ['-r', '16000', '-c', '1', '-b', '16', '-e', 'signed-integer', '-t', 'raw', '-']
  return execFileSync('sox', [path, ...format], { maxBuffer: 1_000_000_000 })
}
