import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { electron, programFor } from '../scripts/real-electron/places.ts'
import { median, report } from './support/figures.ts'
import { timeOfLine } from './support/log-times.ts'
import { processTree } from './support/processes.ts'

const ROUNDS = 12
const IDLE_MS = 5000
/** By then both are long painted. */
const PAINTED_MS = 3000

execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const display = await openDisplay()
const folder = mkdtempSync(join(tmpdir(), 'vyra-startup-'))
const toKeys: number[] = []
const toReady: number[] = []
const memory: number[] = []
const starts: Record<string, number[]> = { 'an empty window': [], 'the main window': [] }
try {
  const emptyProgram = writeEmptyProgram()
  // The first start sets up the data folder: that happens once in a program's life.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // They take turns, so that a busy moment of the machine strikes both, and each comes second as often: what ran before
    // has left the memory in another state.
    const turns = Object.entries(starts)
    for (const [name, toPaint] of round % 2 === 0 ? turns : turns.reverse()) {
      const isEmpty = name === 'an empty window'
      const startedAt = Date.now()
      const dataFolder = join(folder, isEmpty ? 'empty-data' : 'data')
      const program = await startProgram({
        display,
        dataFolder,
        settings: round === 0 ? {} : undefined,
        program: isEmpty ? emptyProgram : undefined,
        undisturbedMs: PAINTED_MS,
      })
      try {
        const paintedAt = await until('the first paint', () => program.main.evaluate(firstPaint))
        if (round === 0) continue
        toPaint.push(paintedAt - startedAt)
        if (isEmpty) continue
        const whenLogged = (text: string) =>
          until(text, () => {
            const line = program
              .output()
              .split('\n')
              .find((candidate) => candidate.includes(text))
            return line ? timeOfLine(line) : undefined
          })
        toKeys.push((await whenLogged('uiohook started')) - startedAt)
        toReady.push((await whenLogged('auto-update initialized')) - startedAt)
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
for (const [name, toPaint] of Object.entries(starts)) {
  report(`process start to ${name}, painted`, toPaint, median(starts['an empty window'] ?? []))
}
report('process start to the keys heard', toKeys)
report('process start to all services ready', toReady)
process.stdout.write(`${'memory of the idle main process'.padEnd(64)} median ${median(memory)} MB\n`)

/** What the shell itself needs to show anything, in the same kind of window. */
function writeEmptyProgram(): string {
  const program = join(folder, 'empty')
  mkdirSync(join(program, 'renderer'), { recursive: true })
  // An old Electron gets what the program uses of a newer one: that isn't the program's own either.
  const built = join(programFor(), 'dist')
  if (existsSync(electron)) cpSync(join(built, 'renderer/newer-chromium.js'), join(program, 'renderer/additions.js'))
  writeFileSync(join(program, 'package.json'), '{"name":"empty","version":"1.0.0","main":"main.js"}')
  writeFileSync(
    join(program, 'renderer/index.html'),
    `<!doctype html>${existsSync(electron) ? '<script src="additions.js"></script>' : ''}An empty window`,
  )
  writeFileSync(
    join(program, 'main.js'),
    `${existsSync(electron) ? `require(${JSON.stringify(join(built, 'main/newer-node.cjs'))})` : ''}
    const { app, BrowserWindow, Menu } = require('electron')
    app.disableHardwareAcceleration()
    app.commandLine.appendSwitch('disable-gpu')
    app.commandLine.appendSwitch('disable-http-cache')
    Menu.setApplicationMenu(null)
    app.requestSingleInstanceLock()
    const options = { width: 1104, height: 816, frame: false, webPreferences: { sandbox: false } }
    app.whenReady().then(() => new BrowserWindow(options).loadFile(__dirname + '/renderer/index.html'))`,
  )
  return program
}

/** Runs in the page. */
function firstPaint(): number | undefined {
  const paint = performance.getEntriesByName('first-contentful-paint')[0]
  return paint && performance.timeOrigin + paint.startTime
}
