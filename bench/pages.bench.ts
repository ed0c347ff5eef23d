import { execFileSync } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { type Program, startProgram } from '../e2e/support/program.ts'
import { manyRecords, writeRecords } from '../e2e/support/records.ts'
import { report } from './support/figures.ts'

const RECORDS = 10_000
const root = join(import.meta.dirname, '..')
execFileSync(process.execPath, [join(root, 'scripts/build.mjs')])
reportFirstChunk()

const program = await startProgram({ settings: { onboardingCompleted: true } })
try {
  await measure(program)
} finally {
  await program.stop()
}

/** What the window reads before it can show anything. */
function reportFirstChunk(): void {
  const page = join(root, 'dist/renderer/index.html')
  const files = [...readFileSync(page, 'utf8').matchAll(/(?:src|href)="([^"]+\.(?:js|css))"/g)].map(([, name]) =>
    join(page, '..', name ?? ''),
  )
  const kilobytes = (sizes: number[]) => Math.round(sizes.reduce((sum, size) => sum + size, 0) / 1000)
  const packed = kilobytes(files.map((file) => gzipSync(readFileSync(file)).length))
  process.stdout.write(
    `First chunk of the main window: ${kilobytes(files.map((file) => statSync(file).size))} kB (${packed} kB packed)\n`,
  )
}

async function measure({ main, dataFolder }: Program): Promise<void> {
  await main.waitForLoadState('networkidle')
  writeRecords(dataFolder, manyRecords(RECORDS))
  await main.reload()
  await main.locator('nav button').first().waitFor()
  // As long as a person looks at the first page, whose idle time fetches the others.
  await main.waitForTimeout(5000)

  const opened: Record<string, number[]> = { Records: [], Dictionary: [], Settings: [] }
  for (let round = 0; round < 10; round++) {
    for (const [index, name] of Object.keys(opened).entries()) opened[name]?.push(await openPage(main, index + 1))
  }
  for (const [name, [first = 0, ...later]] of Object.entries(opened)) {
    report(`${name}, first click to painted page`, [first])
    report(`${name}, later clicks to painted page`, later)
  }

  await openPage(main, 1)
  report(`Frames while scrolling through ${RECORDS} records, read on the way`, await scroll(main, 1))
  report('Frames while scrolling back through them', await scroll(main, -1))
  report('From a key in the search field to its picture', await typeInSearch(main))
}

/** Milliseconds from the click to the frame after the one that draws the page's heading. */
function openPage(main: Page, entry: number): Promise<number> {
  return main.evaluate(async (index) => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    const button = document.querySelectorAll<HTMLElement>('nav button')[index]
    const heading = () => document.querySelector('main h1')
    const before = heading()
    const clickedAt = performance.now()
    button?.click()
    while (!heading() || heading() === before) await frame()
    await frame()
    return performance.now() - clickedAt
  }, entry)
}

/** Durations of the frames while a person turns the wheel, down to the end and back. */
function scroll(main: Page, direction: 1 | -1): Promise<number[]> {
  return main.evaluate(async (sign) => {
    const viewport = document.querySelector<HTMLElement>('main [data-overlayscrollbars-viewport]')
    if (!viewport) throw new Error('There is nothing to scroll')
    const frames: number[] = []
    let last = performance.now()
    for (let still = 0; still < 60; ) {
      const before = viewport.scrollTop
      viewport.scrollTop += sign * 400
      await new Promise((resolve) => requestAnimationFrame(resolve))
      const now = performance.now()
      frames.push(now - last)
      last = now
      still = viewport.scrollTop === before ? still + 1 : 0
    }
    return frames
  }, direction)
}

/** Milliseconds from each key in the search field to the frame that shows it. */
async function typeInSearch(main: Page): Promise<number[]> {
  const field = main.locator('main input[type=search]')
  await field.focus()
  await field.evaluate((input) => {
    const page = globalThis as { keyDelays?: number[] }
    page.keyDelays = []
    input.addEventListener('keydown', () => {
      const pressedAt = performance.now()
      requestAnimationFrame(() => setTimeout(() => page.keyDelays?.push(performance.now() - pressedAt)))
    })
  })
  await main.keyboard.type('release to thursday', { delay: 70 })
  return main.evaluate(() => (globalThis as { keyDelays?: number[] }).keyDelays ?? [])
}
