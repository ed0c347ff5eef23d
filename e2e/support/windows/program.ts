import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, type BrowserContext, chromium } from 'playwright-core'
import { programFor, windowsElectron } from '../../../scripts/real-electron/places.ts'
import { logs, PATIENCE_MS, until } from '../display.ts'
import { hasStarted, type Options, type Program } from '../program.ts'
import { pretendSpeechModel } from '../stand-ins.ts'
import { type WindowsMachine, type WindowsProcess, windowsPath } from './machine.ts'

export interface WindowsProgram extends Program {
  /** Ends it as the task manager does. */
  kill(): Promise<void>
}

/**
 * Starts the built program as a Windows program, with its data where Windows keeps them, or `program`, the file of an
 * installed one, with the speech engine that came with it.
 */
export async function startWindowsProgram(
  machine: WindowsMachine,
  { settings, args = [], environment, program }: Omit<Options, 'display' | 'dataFolder'> = {},
): Promise<WindowsProgram> {
  const dataFolder = join(machine.home, 'AppData/Roaming/vyra-voice')
  mkdirSync(dataFolder, { recursive: true })
  if (settings) {
    const values = { onboardingCompleted: true, ...settings }
    writeFileSync(join(dataFolder, 'vyra-voice-config.json'), JSON.stringify(values))
  }
  if (!program) pretendSpeechModel(dataFolder)

  // Wine has no graphics card, and no way to lock pages in.
  const switches = ['--no-sandbox', '--disable-gpu', '--remote-debugging-port=0']
  const [executable, ...folder] = program ? [program] : [windowsElectron, windowsPath(layBuild(machine))]
  const own: Record<string, string> = program
    ? // An installed one finds nothing but what is in its package.
      { NODE_PATH: '' }
    : { SPEECH_ENGINE_SCRIPT: windowsPath(join(machine.folder, 'speech-engine.json')) }
  const launch = (values: string[]) =>
    machine.startWithNode(windowsPath(executable), [...switches, ...folder, ...values], {
      environment: { ...own, ...environment },
    })
  const running = launch(args)
  logs.add(running.output)
  const whileItRuns = <Found>(what: string, look: () => Found | undefined) =>
    until(what, () => {
      if (running.hasEnded()) throw new Error(`The program has ended:\n${running.output()}`)
      return look()
    })
  let browser: Browser | undefined
  const closePages = async () => {
    logs.delete(running.output)
    await browser?.close()
  }
  try {
    const listening = /DevTools listening on ws:..127.0.0.1:(\d+)/
    const port = await whileItRuns('Electron', () => listening.exec(running.output())?.[1])
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE_MS, noDefaults: true })
    const context = browser.contexts()[0] as BrowserContext
    context.setDefaultTimeout(PATIENCE_MS)
    const page = (address: string) =>
      whileItRuns(address, () => context.pages().find((open) => open.url().includes(address)))
    const main = await page('renderer/index.html')
    await whileItRuns('the end of its start', () => hasStarted(running.output()))
    return {
      pid: running.pid,
      dataFolder,
      display: machine.display,
      main,
      popup: (name) => page(`popups/${name}/index.html`),
      output: running.output,
      startAgain: (...values) => launch(values).ended,
      async stop() {
        // It has no console whose Ctrl+C could end it.
        if (!running.hasEnded()) await main.evaluate('void desktopApi.window.quit()').catch(() => {})
        const code = await endOf(running)
        await closePages()
        return code
      },
      async kill() {
        if (!running.hasEnded()) process.kill(running.pid, 'SIGKILL')
        await endOf(running)
        await closePages()
      },
    }
  } catch (thrown) {
    await closePages()
    throw thrown
  }
}

async function endOf({ pid, ended, hasEnded }: WindowsProcess): Promise<number | null> {
  const patience = setTimeout(() => hasEnded() || process.kill(pid, 'SIGKILL'), PATIENCE_MS)
  const code = await ended
  clearTimeout(patience)
  return code
}

/** The machine's program, as it is built for Wine's Electron. */
function layBuild(machine: WindowsMachine): string {
  const folder = join(machine.folder, 'vyra electron')
  if (existsSync(folder)) return folder
  mkdirSync(folder)
  const own = ['dist', 'package.json']
  for (const name of own) symlinkSync(join(programFor('win32-x64'), name), join(folder, name))
  for (const name of readdirSync(machine.program)) {
    if (!own.includes(name)) symlinkSync(join(machine.program, name), join(folder, name))
  }
  return folder
}
