import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { median, report } from './support/figures.ts'
import { processTree } from './support/processes.ts'

const ROUNDS = 10
const IDLE_MS = 5000

execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const display = await openDisplay()
const folder = mkdtempSync(join(tmpdir(), 'vyra-startup-'))
const toReady: number[] = []
const memory: number[] = []
const starts: Record<string, { toPaint: number[]; cpu: number[] }> = {
  'an empty window': { toPaint: [], cpu: [] },
  'the main window': { toPaint: [], cpu: [] },
}
try {
  const emptyProgram = writeEmptyProgram()
  // The first start sets up the data folder: that happens once in a program's life.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // They take turns, so that a busy moment of the machine strikes both.
    for (const [name, figures] of Object.entries(starts)) {
      const isEmpty = name === 'an empty window'
      const startedAt = Date.now()
      const dataFolder = join(folder, isEmpty ? 'empty-data' : 'data')
      const program = await startProgram({
        display,
        dataFolder,
        settings: {},
        program: isEmpty ? emptyProgram : undefined,
        onlyWindow: true,
      })
      try {
        const paintedAt = await until('the first paint', () => program.main.evaluate(firstPaint))
        const cpu = processTree(program.pid).reduce((sum, { cpuMs }) => sum + cpuMs, 0)
        const readyAt = isEmpty
          ? paintedAt
          : await until('all services', () => timeOfLine(program.output(), 'auto-update initialized'))
        if (round === 0) continue
        figures.toPaint.push(paintedAt - startedAt)
        figures.cpu.push(cpu)
        if (isEmpty) continue
        toReady.push(readyAt - startedAt)
        if (round > ROUNDS - 3) {
          await new Promise((resolve) => setTimeout(resolve, IDLE_MS))
          memory.push(Math.round(processTree(program.pid)[0]?.megabytes ?? 0))
        }
      } finally {
        await program.stop()
      }
    }
  }
} finally {
  await display.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
for (const [name, { toPaint, cpu }] of Object.entries(starts)) {
  report(`process start to ${name}, painted`, toPaint, median(starts['an empty window']?.toPaint ?? []))
  report('  processor time of all processes until then', cpu, median(starts['an empty window']?.cpu ?? []))
}
report('process start to all services ready', toReady)
process.stdout.write(`${'memory of the idle main process'.padEnd(64)} median ${median(memory)} MB\n`)

/** What the shell itself needs to show anything. */
function writeEmptyProgram(): string {
  const program = join(folder, 'empty')
  mkdirSync(join(program, 'renderer'), { recursive: true })
  writeFileSync(join(program, 'package.json'), '{"name":"empty","version":"1.0.0","main":"main.js"}')
  writeFileSync(join(program, 'renderer/index.html'), '<!doctype html>An empty window')
  writeFileSync(
    join(program, 'main.js'),
    `const { app, BrowserWindow } = require('electron')
    app.requestSingleInstanceLock()
    app.whenReady().then(() => new BrowserWindow().loadFile(__dirname + '/renderer/index.html'))`,
  )
  return program
}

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
