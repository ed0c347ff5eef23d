import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { DICTATION_KEY, startDictation } from '../e2e/support/dictation.ts'
import { until } from '../e2e/support/display.ts'
import { SPEECH } from '../e2e/support/stand-ins.ts'
import { TAIL_WAIT_MS } from '../src/main/audio/audio-capture-service.ts'
import { BEFORE_PASTE_MS } from '../src/main/insertion/clipboard-paste.ts'
import { report } from './support/figures.ts'
import { timeOfLine } from './support/log-times.ts'

/**
 * What a speaker waits for: from the release of the key to the text in another program's window,
 * without the recogniser's own time. The program's log says where the time goes.
 */
const ROUNDS = 30
/** Always waited for, whatever the machine: the last syllable in the recorder, and a clipboard that others see. */
const FLOOR_MS = TAIL_WAIT_MS + BEFORE_PASTE_MS

/** Each ends with a line of the log. */
const STEPS: [name: string, line: RegExp][] = [
  ['the key reaches dictation', /AudioState: streaming → stopped/],
  [`the end of the recording (${TAIL_WAIT_MS} ms for the last syllable)`, /RecognitionState: ready → recognizing/],
  ['to the recogniser', /STTState: ready -> transcribing/],
  ['(the recogniser)', /STTState: transcribing -> ready/],
  ['the text is made, the recording saved', /Session completed/],
  [`the clipboard and its keys (${BEFORE_PASTE_MS} ms for the clipboard, and the record)`, /Paste keys sent/],
]

execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const folder = mkdtempSync(join(tmpdir(), 'vyra-bench-'))
const script = join(folder, 'engine.json')
writeFileSync(script, JSON.stringify({ text: 'These words were spoken.' }))
const { program, display, window, logged, stop } = await startDictation(SPEECH, {
  environment: { SPEECH_ENGINE_SCRIPT: script },
})

const durations = new Map<string, number[]>()
const note = (name: string, duration: number) => durations.set(name, [...(durations.get(name) ?? []), duration])

try {
  for (let round = -3; round < ROUNDS; round++) {
    await window.clear()
    const before = program.output().length
    await display.run('xdotool', 'keydown', DICTATION_KEY)
    await pause(1400)
    await display.run('xdotool', 'keyup', DICTATION_KEY)
    await until('the text', window.text)
    await logged(/Text inserted/)
    if (round < 0) continue

    const { changed, released } = await window.times()
    const log = program.output().slice(before).split('\n')
    let last = released
    let recogniser = 0
    for (const [name, line] of STEPS) {
      const at = timeOfLine(log.find((text) => line.test(text)) ?? '', released)
      if (name.startsWith('(')) recogniser = at - last
      note(name, at - last)
      last = at
    }
    note('the other program fetches the text', changed - last)
    const waited = changed - released - recogniser
    note('From the key to the text, without the recogniser', waited)
    note(`  of it above the floor, the ${FLOOR_MS} ms of waits that must be`, waited - FLOOR_MS)
  }
} catch (failure) {
  console.error(program.output().split('\n').slice(-40).join('\n'))
  throw failure
} finally {
  await stop()
  rmSync(folder, { recursive: true, force: true })
}
for (const [name, list] of durations) report(name, list)
