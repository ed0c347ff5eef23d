import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { announceReady, app, beginRun } from './app.ts'
import { display, endChromium, startChromium } from './chromium.ts'
import { makeChromiumPage } from './chromium-page.ts'
import { takeInstanceLock } from './instance-lock.ts'
import { makePagesWith } from './page.ts'
import { surroundings } from './state.ts'
import './register.ts'

/** Runs the program in a folder as `electron FOLDER` does: `node run.ts FOLDER [ARGUMENTS]`. */
const [, , folder = '.', ...programArguments] = process.argv
const appPath = resolve(folder)
const { name, productName = name, main, version } = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'))

process.argv = [process.execPath, appPath, ...programArguments]
Object.assign(process, { defaultApp: true, type: 'browser' })

function startAnew({ execPath, args = process.argv.slice(1) }: Electron.RelaunchOptions): void {
  const [program, ...values] = execPath ? [execPath, ...args] : [process.execPath, import.meta.filename, ...args]
  spawn(program, values, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] })
}

beginRun({
  appPath,
  version,
  exit: (code, relaunches) => {
    // After all other last steps, so that the next one doesn't wait long for the data folder.
    process.once('exit', () => relaunches.forEach(startAnew))
    const ending = endChromium()
    if (!ending) process.exit(code)
    void ending.finally(() => process.exit(code))
  },
  takeInstanceLock: (data) =>
    takeInstanceLock(app.getPath('userData'), { argv: process.argv, folder: process.cwd(), data }, (second) =>
      app.emit('second-instance', {}, second.argv, second.folder, second.data),
    ),
})
app.setName(productName)
const dataFolder = app.commandLine.getSwitchValue('user-data-dir')
if (dataFolder) app.setPath('userData', resolve(dataFolder))

// As Electron on a Linux without a keyring.
surroundings.isEncryptionAvailable = process.platform !== 'linux'
makePagesWith(makeChromiumPage)
if (display) await (await import('./surrounding-display.ts')).followDisplay(display)
if (process.platform === 'win32') await (await import('./surrounding-windows.ts')).followWindows()

// The first asks, the second insists.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.once(signal, () => {
    process.once(signal, () => process.exit(1))
    app.quit()
  })
}

await import(pathToFileURL(join(appPath, main)).href)
startChromium().catch((failure) => {
  process.stderr.write(`${failure.message}\n`)
  app.exit(1)
})
announceReady()
