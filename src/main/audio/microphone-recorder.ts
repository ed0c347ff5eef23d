/**
 * Records the microphone where SoX is missing, as on most Windows and macOS machines. A process of
 * its own, because reading waits for the sound: it takes SoX's arguments, and writes raw audio to
 * standard output until it is killed. With "--wait" it begins when it is told anything on standard input.
 */
import { writeSync } from 'node:fs'
import { PvRecorder } from '@picovoice/pvrecorder-node'

/** `process.stdout` would make it a stream that refuses what isn't read at once. */
const STANDARD_OUTPUT = 1
const FRAME_SAMPLES = 512
/** Each waits for about a second. Some devices need longer to wake up. */
const FAILED_READS_IN_A_ROW = 3

const args = process.argv.slice(2)
const device = args.includes('waveaudio') ? args[args.indexOf('waveaudio') + 1] : undefined
const defaultDevice = -1

if (args.includes('--wait')) process.stdin.once('data', record).once('end', () => process.exit())
else record()

function record(): void {
  const recorder = new PvRecorder(
    FRAME_SAMPLES,
    device ? PvRecorder.getAvailableDevices().indexOf(device) : defaultDevice,
  )
  recorder.start()
  for (let failedReads = 0; ; ) {
    let frame: Int16Array
    try {
      frame = recorder.readSync()
      failedReads = 0
    } catch (thrown) {
      if (++failedReads === FAILED_READS_IN_A_ROW) throw thrown
      continue
    }
    writeSync(STANDARD_OUTPUT, frame)
  }
}
