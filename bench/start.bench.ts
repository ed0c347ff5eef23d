import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { programFor } from '../scripts/real-electron/places.ts'
import { median, readable, tell } from './support/figures.ts'

const ROUNDS = 12
/** By then both are long painted. */
const PAINTED_MS = 3000

const display = await openDisplay()
const folder = mkdtempSync(join(tmpdir(), 'vyra-start-'))
const starts: Record<string, number[]> = { empty: [], main: [] }
try {
  const emptyProgram = writeEmptyProgram()
  // The first start sets up the data folder: that happens once in a program's life.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // They take turns, so that a busy moment of the machine strikes both, and each comes second as often: what ran before
    // has left the memory in another state.
    const turns = Object.entries(starts)
    for (const [name, toPaint] of round % 2 === 0 ? turns : turns.reverse()) {
      const startedAt = Date.now()
      const program = await startProgram({
        display,
        dataFolder: join(folder, `${name}-data`),
        settings: round === 0 ? {} : undefined,
        program: name === 'empty' ? emptyProgram : undefined,
        undisturbedMs: PAINTED_MS,
      })
      try {
        const paintedAt = await until('the first paint', () => program.main.evaluate(firstPaint))
        if (round > 0) toPaint.push(paintedAt - startedAt)
      } finally {
        await program.stop()
      }
    }
  }
} finally {
  await display.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
const [empty = 0, main = 0] = Object.values(starts).map(median)
tell('Start, to the painted window', `${(main / empty).toFixed(2)} times an empty window (${readable(main)})`)

/** What Electron itself needs to show anything, in the same kind of window. */
function writeEmptyProgram(): string {
  const program = join(folder, 'empty')
  mkdirSync(join(program, 'renderer'), { recursive: true })
  // An old Electron gets what the program uses of a newer one: that isn't the program's own either.
  const built = join(programFor(), 'dist')
  cpSync(join(built, 'renderer/newer-chromium.js'), join(program, 'renderer/additions.js'))
  writeFileSync(join(program, 'package.json'), '{"name":"empty","version":"1.0.0","main":"main.js"}')
  writeFileSync(
    join(program, 'renderer/index.html'),
    '<!doctype html><script src="additions.js"></script>An empty window',
  )
  writeFileSync(
    join(program, 'main.js'),
    `require(${JSON.stringify(join(built, 'main/newer-node.cjs'))})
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
