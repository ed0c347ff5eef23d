import type { Page } from 'playwright-core'
import { type Program, startProgram } from '../e2e/support/program.ts'
import { manyRecords, writeRecords } from '../e2e/support/records.ts'
import { tellDurations } from './support/figures.ts'

const RECORDS = 10_000
const PAGES = ['Records', 'Dictionary', 'Settings']

const program = await startProgram({ settings: { onboardingCompleted: true } })
try {
  await measure(program)
} finally {
  await program.stop()
}

async function measure({ main, dataFolder }: Program): Promise<void> {
  await main.waitForLoadState('networkidle')
  writeRecords(dataFolder, manyRecords(RECORDS))
  await main.reload()
  await main.locator('nav button').first().waitFor()
  // As long as a person looks at the first page, whose idle time fetches the others.
  await main.waitForTimeout(5000)

  const opened: number[] = []
  for (let round = 0; round < 10; round++) {
    for (const index of PAGES.keys()) opened.push(await openPage(main, index + 1))
  }
  tellDurations(`Click to painted page (${PAGES.join(', ')})`, opened)
  await openPage(main, 1)
  tellDurations(`Frames while scrolling through ${RECORDS.toLocaleString()} records`, await scroll(main))
  tellDurations('Key in the search field to its picture', await typeInSearch(main))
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

/** Durations of the frames while a person turns the wheel down to the end. */
function scroll(main: Page): Promise<number[]> {
  return main.evaluate(async () => {
    const viewport = document.querySelector<HTMLElement>('main [data-overlayscrollbars-viewport]')
    if (!viewport) throw new Error('There is nothing to scroll')
    const frames: number[] = []
    let last = performance.now()
    for (let still = 0; still < 60; ) {
      const before = viewport.scrollTop
      viewport.scrollTop += 400
      await new Promise((resolve) => requestAnimationFrame(resolve))
      const now = performance.now()
      frames.push(now - last)
      last = now
      still = viewport.scrollTop === before ? still + 1 : 0
    }
    return frames
  })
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
