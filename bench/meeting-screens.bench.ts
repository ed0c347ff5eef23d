import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { writeMeetings } from '../e2e/support/meetings.ts'
import { startProgram } from '../e2e/support/program.ts'
import { pretendSpeechModel, SPEECH } from '../e2e/support/stand-ins.ts'
import type { CaptionSegment } from '../src/shared/captions/captions.ts'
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
    await frames(main, () => {
      const viewport = document.querySelector('main [data-overlayscrollbars-viewport]')
      if (viewport) viewport.scrollTop += 400
    }),
  )
}

/** Lines as the main process sends them, which a recording would need hours for. */
async function measureLive(main: Page): Promise<void> {
  await main.locator('nav button').nth(0).click()
  await main.evaluate(() => {
    const { meetingMode } = (globalThis as unknown as Live).desktopApi
    const { onSegment } = meetingMode
    meetingMode.onSegment = (listener) => {
      ;(globalThis as unknown as Live).hear = listener
      return onSegment(listener)
    }
  })
  await main.locator('nav button').nth(2).click()
  await main.getByRole('button', { name: 'New meeting' }).click()
  await main.getByText('Live transcript').waitFor()
  const say = (count: number) =>
    main.evaluate((lines) => {
      const page = globalThis as unknown as Live
      for (let line = 0; line < lines; line++) {
        page.said = (page.said ?? 0) + 1
        const text = `Line ${page.said} of a long meeting, in which everybody says what they think.`
        page.hear({ id: `line-${page.said}`, text, timestamp: Date.now(), isFinal: true })
      }
    }, count)
  await say(LINES)
  await main.waitForTimeout(500)
  report(
    `Frames while a line arrives in each, after ${LINES} others`,
    await frames(main, () => {
      const page = globalThis as unknown as Live
      page.said = (page.said ?? 0) + 1
      page.hear({ id: `line-${page.said}`, text: 'One more line.', timestamp: Date.now(), isFinal: true })
    }),
  )
}

interface Live {
  desktopApi: { meetingMode: { onSegment: (listener: (line: CaptionSegment) => void) => () => void } }
  hear: (line: CaptionSegment) => void
  said?: number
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

/** Durations of 200 frames with the same step before each. */
async function frames(main: Page, step: () => void): Promise<number[]> {
  return main.evaluate(async (source) => {
    const work = new Function(`return (${source})()`)
    const durations: number[] = []
    let last = performance.now()
    for (let count = 0; count < 200; count++) {
      work()
      await new Promise((resolve) => requestAnimationFrame(resolve))
      const now = performance.now()
      durations.push(now - last)
      last = now
    }
    return durations
  }, step.toString())
}
