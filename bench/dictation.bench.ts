import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { DICTATION_KEY, startDictation } from '../e2e/support/dictation.ts'
import { until } from '../e2e/support/display.ts'
import { SPEECH } from '../e2e/support/stand-ins.ts'
import { writeScript } from '../speech-engine/script.ts'
import { tellDurations } from './support/figures.ts'

/** From the release of the key to the text in another program's window, without the recogniser's own time. */
const ROUNDS = 20

const folder = mkdtempSync(join(tmpdir(), 'vyra-bench-'))
const script = join(folder, 'engine.json')
writeScript(script, { text: 'These words were spoken.' })
const { display, window, logged, stop } = await startDictation(SPEECH, {
  environment: { SPEECH_ENGINE_SCRIPT: script },
})
const waits: number[] = []
try {
  for (let round = -3; round < ROUNDS; round++) {
    await window.clear()
    await display.run('xdotool', 'keydown', DICTATION_KEY)
    await pause(1400)
    await display.run('xdotool', 'keyup', DICTATION_KEY)
    const [, recogniser] = await logged(/전사 완료: \d+ characters, (\d+)ms/)
    await until('the text', window.text)
    await logged(/Text inserted/)
    const { changed, released } = await window.times()
    if (round >= 0) waits.push(changed - released - Number(recogniser))
  }
} finally {
  await stop()
  rmSync(folder, { recursive: true, force: true })
}
tellDurations('Key to text, without the speech engine', waits)
