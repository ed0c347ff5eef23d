import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { writeMeetings } from '../e2e/support/meetings.ts'
import { startProgram } from '../e2e/support/program.ts'
import { pretendSpeechModel, SPEECH } from '../e2e/support/stand-ins.ts'
import { report } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const LINES = 5000
const root = join(import.meta.dirname, '..')
execFileSync(process.execPath, [join(root, 'scripts/build.mjs')])
const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-meeting-screens-'))
pretendSpeechModel(dataFolder)
const engineScript = join(dataFolder, 'engine.json')
writeFileSync(engineScript, JSON.stringify({ text: '' }))
const program = await startProgram({
  dataFolder,
  settings: { language: 'en', onboardingCompleted: true },
  environment: { MICROPHONE_WAV: SPEECH, SPEECH_ENGINE_SCRIPT: engineScript },
})
try {
  await measure(program.main)
  await measureLive(program.main)
} finally {
  await program.stop()
  rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 })
}

async function measure(main: Page): Promise<void> {
  await main.waitForLoadState('networkidle')
  const transcript = Array.from({ length: LINES }, (_, index) => {
    const time = `${String(Math.floor(index / 12)).padStart(2, '0')}:${String((index % 12) * 5).padStart(2, '0')}`
    return `[${time}] [Speaker ${(index % 4) + 1}] ${sentence(6 + (index % 20))}`
  }).join('\n')
  writeMeetings(dataFolder, [{ title: 'Long', transcript }])

  const opened: number[] = []
  const transcripts: number[] = []
  for (let round = 0; round < 10; round++) {
    await main.locator('nav button').nth(0).click()
    await main.locator('nav button').nth(2).click()
    await main.getByText('Long', { exact: true }).waitFor()
    opened.push(await click(main, 'main li button', '[role=tabpanel]'))
    transcripts.push(await click(main, '[role=tab]:nth-child(2)', '[data-segment-id]'))
  }
  report(`A meeting of ${LINES} lines, from click to painted page`, opened)
  report('Its transcript, from click to painted lines', transcripts)
  report(
    'Frames while scrolling through it',
    await main.evaluate<number[]>(`(${frames})(() => {
      document.querySelector('main [data-overlayscrollbars-viewport]').scrollTop += 400
    })`),
  )
}

/** Lines as the main process sends them, which a recording would need hours for. */
async function measureLive(main: Page): Promise<void> {
  const inBridge = await bridgeOf(main)
  if (!inBridge) {
    console.log('Lines that arrive in a meeting are only measured on a real Electron')
    return
  }
  await main.locator('nav button').nth(0).click()
  await inBridge(`
    const emitter = Object.getPrototypeOf(Object.getPrototypeOf(process))
    const { on } = emitter
    emitter.on = function (name, listener) {
      if (name === 'meetingMode:segment') globalThis.hear = (line) => listener({}, line)
      return on.call(this, name, listener)
    }`)
  await main.locator('nav button').nth(2).click()
  await main.getByRole('button', { name: 'New Meeting' }).click()
  await main.getByText('Live transcript').waitFor()
  await inBridge(`
    globalThis.said = 0
    globalThis.say = () => {
      const text = 'Line ' + ++said + ' of a long meeting, in which everybody says what they think.'
      hear({ id: 'line-' + said, text, timestamp: Date.now(), isFinal: true })
    }
    while (said < ${LINES}) say()`)
  await main.waitForTimeout(500)
  report(`Frames while a line arrives in each, after ${LINES} others`, await inBridge(`(${frames})(say)`))
}

/** Runs code beside the page, where its bridge hears the main process. */
async function bridgeOf(main: Page): Promise<((code: string) => Promise<number[]>) | undefined> {
  const session = await main.context().newCDPSession(main)
  let contextId: number | undefined
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === 'Electron Isolated Context') contextId = context.id
  })
  await session.send('Runtime.enable')
  if (contextId === undefined) return undefined
  return async (expression) => {
    const order = { contextId, expression, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', order)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }
}

/** Milliseconds from the click to the frame after the one that draws what it opens. */
function click(main: Page, target: string, awaited: string): Promise<number> {
  return main.evaluate(
    async ([button = '', shown = '']) => {
      const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))
      const clickedAt = performance.now()
      document.querySelector<HTMLElement>(button)?.click()
      while (!document.querySelector(shown)) await frame()
      await frame()
      return performance.now() - clickedAt
    },
    [target, awaited],
  )
}

/** Durations of 200 frames with the same step before each. Runs in the page. */
async function frames(step: () => void): Promise<number[]> {
  const durations: number[] = []
  let last = performance.now()
  for (let count = 0; count < 200; count++) {
    step()
    await new Promise((resolve) => requestAnimationFrame(resolve))
    const now = performance.now()
    durations.push(now - last)
    last = now
  }
  return durations
}
