import { extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { AUDIO_FORMAT } from '../../shared/constants.ts'
import { ownNode } from '../system/own-node.ts'
import { isOnSearchPath } from '../system/paths.ts'

/** The recorder's own output buffer, 32 ms of audio. Its default of 256 ms would lose the end of a recording. */
const SOX_BUFFER_BYTES = 1_024

/** Only Windows lets the recorder choose a device by name; elsewhere it records the system's default input. */
function buildSoxRecordArgs(device: string, platform: string): string[] {
  const input = platform === 'win32' ? ['-t', 'waveaudio', device] : ['-d']
  return [
    ...['--buffer', String(SOX_BUFFER_BYTES)],
    ...input,
    '--no-show-progress',
    ...['-r', String(AUDIO_FORMAT.SAMPLE_RATE)],
    ...['-c', String(AUDIO_FORMAT.CHANNELS)],
    ...['-b', String(AUDIO_FORMAT.BIT_DEPTH)],
    ...['-e', 'signed-integer'],
    ...['-t', 'raw', '-'],
  ]
}

const ownRecorder = `./microphone-recorder${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`

interface RecorderCommand {
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
  /** The same, started ahead: it records as soon as it reads a line, and ends without one. */
  waiting?: { program: string; args: string[] }
}

/** How to start SoX, or what takes its place on a machine without it. */
export function recorderCommand(sox: string, device: string): RecorderCommand {
  const args = buildSoxRecordArgs(device, process.platform)
  if (sox !== 'sox' || isOnSearchPath(sox)) {
    const waiting = { program: '/bin/sh', args: ['-c', 'read -r _ && exec "$0" "$@"', sox, ...args] }
    return { program: sox, args, env: process.env, ...(process.platform !== 'win32' && { waiting }) }
  }
  const { program, env } = ownNode()
  const own = [fileURLToPath(new URL(ownRecorder, import.meta.url)), ...args]
  return { program, args: own, env, waiting: { program, args: [...own, '--wait'] } }
}
