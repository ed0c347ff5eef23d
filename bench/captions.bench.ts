import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { startDictation } from '../e2e/support/dictation.ts'
import { SPEECH } from '../e2e/support/stand-ins.ts'
import { writeScript } from '../speech-engine/script.ts'
import type { CaptionPorts } from '../src/main/captions/caption-ports.ts'
import { CaptionService } from '../src/main/captions/caption-service.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import type { CaptionSessionSummary } from '../src/shared/captions/captions.ts'
import { report } from './support/figures.ts'
import { timeOfLine } from './support/log-times.ts'

const ROUNDS = 10
const folder = mkdtempSync(join(tmpdir(), 'vyra-bench-'))
const script = join(folder, 'engine.json')
const settings = { sttModelId: 'tiny', soundEnabled: false }
const environment = { SPEECH_ENGINE_SCRIPT: script }

execFileSync(process.execPath, ['scripts/build.mjs'])
try {
  await wordsKept()
  await delayOfLines()
  await memoryOfAnHour()
} finally {
  rmSync(folder, { recursive: true })
}
process.exit()

/** A sentence said five times, with the model that comes with the program. */
async function wordsKept() {
  const speech = join(folder, 'speech.wav')
  execFileSync('sox', [...Array(5).fill(`|sox "${SPEECH}" -p pad 0 1`), '-b', '16', speech])
  const { program, logged, stop } = await startDictation(speech, { settings, models: folder })
  await program.main.evaluate('desktopApi.caption.start()')
  await logged(/The recording has been played/, 120_000)
  await program.main.evaluate('desktopApi.caption.stop()')
  const { data } = (await program.main.evaluate('desktopApi.history.getAll({ pageSize: 1 })')) as {
    data: { entries: { originalText: string }[] }
  }
  await stop()
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}']+/gu) ?? []
  const expected = Array(5).fill(wordsOf("Let's meet in front of the museum, next to the big fountain.")).flat()
  const kept = longestCommonRun(expected, wordsOf(data.entries[0]?.originalText ?? ''))
  process.stdout.write(
    `Said words that captions have: ${((100 * kept) / expected.length).toFixed(0)} % of ${expected.length}\n`,
  )
}

/** From the last sound of a sentence to its finished line on the screen, with an engine that needs no time. */
async function delayOfLines() {
  const speech = join(folder, 'tone.wav')
  execFileSync('sox', ['-n', '-r', '16000', '-c', '1', '-b', '16', speech, 'synth', '2', 'sine', '300', 'vol', '0.3'])
  writeScript(script, { text: 'A finished line.', partialText: '' })
  const { program, logged, stop } = await startDictation(speech, { settings, environment })
  const delays: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await program.main.evaluate('desktopApi.caption.start()')
    const overlay = await program.popup('caption-overlay')
    await overlay.evaluate(`window.painted = new Promise((resolve) =>
      new MutationObserver(() => document.querySelector('.line:not(.is-status)') &&
        requestAnimationFrame(() => requestAnimationFrame(() => resolve(Date.now())))
      ).observe(document.querySelector('#lines'), { childList: true }))`)
    const [line] = await logged(/^.*The recording has been played/m)
    delays.push(((await overlay.evaluate('window.painted')) as number) - timeOfLine(line))
    await program.main.evaluate('desktopApi.caption.stop()')
  }
  await stop()
  report('From the end of a sentence to its line (700 ms of it a pause)', delays)
}

/** Sentences of four seconds with a second between them, on a clock that runs as fast as it can. */
async function memoryOfAnHour() {
  initInMemoryConfig()
  mock.timers.enable({ apis: ['setInterval', 'Date'], now: Date.now() })
  let hear: (chunk: Uint8Array) => void = () => undefined
  const ports: CaptionPorts = {
    engine: {
      initialize: async () => undefined,
      ensureAuxModel: async () => undefined,
      releaseAuxModel: async () => undefined,
      transcribe: async () => ({ text: 'one more line', segments: [], language: 'en', duration: 1, processingTime: 1 }),
    },
    glossary: { correct: (text) => ({ text, corrections: [] }), promptSection: () => '' },
    model: { isAvailable: () => false, generate: () => Promise.reject() },
    microphone: () => ({
      onChunk(listener) {
        hear = listener
        return () => undefined
      },
      start: async () => undefined,
      stop: async () => undefined,
    }),
    overlay: { show() {}, hide() {}, send() {} },
    tellMainWindow() {},
    play() {},
    note: () => {},
    keep: () => '',
  }
  const captions = new CaptionService(ports)
  await captions.start()
  let afterMinutes = 0
  for (let frame = 0; frame < 60_000; frame++) {
    hear(new Uint8Array(1920).fill((frame * 60) % 5000 < 4000 ? 40 : 0))
    mock.timers.tick(60)
    if (frame % 4 === 0) await new Promise(setImmediate)
    if (frame === 5000) afterMinutes = memory()
  }
  const growth = memory() - afterMinutes
  const { segments } = (await captions.stop()) as CaptionSessionSummary
  process.stdout.write(
    `Memory that an hour of captions (${segments.length} lines) adds to their first minutes: ${growth.toFixed(1)} MB\n`,
  )
}

function memory(): number {
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  return (heapUsed + arrayBuffers) / 1e6
}

function longestCommonRun(from: string[], to: string[]): number {
  let above = Array<number>(to.length + 1).fill(0)
  for (const word of from) {
    const row = [0]
    for (const [column, other] of to.entries()) {
      row.push(word === other ? (above[column] ?? 0) + 1 : Math.max(above[column + 1] ?? 0, row[column] ?? 0))
    }
    above = row
  }
  return above.at(-1) ?? 0
}
