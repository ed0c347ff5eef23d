import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { median, report } from './support/figures.ts'

const ROUNDS = 10
const IDLE_MS = 5000

execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const display = await openDisplay()
const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-startup-'))
const toPaint: number[] = []
const toReady: number[] = []
const memory: number[] = []
try {
  // The first start sets up the data folder: that happens once in a program's life.
  for (let round = 0; round <= ROUNDS; round += 1) {
    const startedAt = Date.now()
    const program = await startProgram({ display, dataFolder })
    try {
      const paintedAt = await until('the first paint', () => program.main.evaluate(firstPaint))
      const readyAt = await until('all services', () => timeOfLine(program.output(), 'auto-update initialized'))
      if (round === 0) continue
      toPaint.push(paintedAt - startedAt)
      toReady.push(readyAt - startedAt)
      if (round > ROUNDS - 3) {
        await new Promise((resolve) => setTimeout(resolve, IDLE_MS))
        memory.push(residentMegabytes(program.pid))
      }
    } finally {
      await program.stop()
    }
  }
} finally {
  await display.stop()
  rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 })
}
report('process start to the first painted window', toPaint)
report('process start to all services ready', toReady)
process.stdout.write(`${'memory of the idle main process'.padEnd(64)} median ${median(memory)} MB\n`)

/** Runs in the page. */
function firstPaint(): number | undefined {
  const paint = performance.getEntriesByName('first-contentful-paint')[0]
  return paint && performance.timeOrigin + paint.startTime
}

function timeOfLine(log: string, text: string): number | undefined {
  const line = log.split('\n').find((candidate) => candidate.includes(text))
  const [hours, minutes, seconds] =
    /^\[(\d+):(\d+):([\d.]+)\]/
      .exec(line ?? '')
      ?.slice(1)
      .map(Number) ?? []
  return hours === undefined ? undefined : new Date().setHours(hours, minutes, 0, (seconds ?? 0) * 1000)
}

function residentMegabytes(pid: number): number {
  return Math.round(Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024)
}
