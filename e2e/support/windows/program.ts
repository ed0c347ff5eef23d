import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core'
import { programFor, windowsElectron } from '../../../scripts/real-electron/places.ts'
import { logs, PATIENCE_MS, until } from '../display.ts'
import { hasStarted, type Options, type Program } from '../program.ts'
import { pretendSpeechModel } from '../stand-ins.ts'
import { type WindowsMachine, type WindowsProcess, windowsPath } from './machine.ts'

export interface WindowsProgram extends Program {
  /** Ends it as the task manager does. */
  kill(): Promise<void>
}

/** The program in a shell, whose pages `open` finds in Chromium. */
interface Shell {
  launch(values: string[], environment: Record<string, string>): WindowsProcess
  open(running: WindowsProcess): Promise<BrowserContext>
  /** Asks it to end. */
  quit(running: WindowsProcess, main: Page): unknown
  close(): Promise<void>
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

  const shell = inElectron(machine, program)
  const launch = (values: string[]) =>
    shell.launch(values, {
      ...(!program && { SPEECH_ENGINE_SCRIPT: windowsPath(join(machine.folder, 'speech-engine.json')) }),
      ...environment,
    })
  const running = launch(args)
  logs.add(running.output)
  const whileItRuns = <Found>(what: string, look: () => Found | undefined) =>
    until(what, () => {
      if (running.hasEnded()) throw new Error(`The program has ended:\n${running.output()}`)
      return look()
    })
  const closePages = async () => {
    logs.delete(running.output)
    await shell.close()
  }
  try {
    const context = await shell.open(running)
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
        if (!running.hasEnded()) await shell.quit(running, main)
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

function inElectron(machine: WindowsMachine, installed?: string): Shell {
  // Wine has no graphics card, and no way to lock pages in.
  const switches = ['--no-sandbox', '--disable-gpu', '--remote-debugging-port=0']
  const [executable, ...program] = installed ? [installed] : [windowsElectron, windowsPath(layBuild(machine))]
  let browser: Browser | undefined
  return {
    launch: (values, environment) =>
      machine.startWithNode(windowsPath(executable), [...switches, ...program, ...values], {
        // An installed one finds nothing but what is in its package.
        environment: { ...(installed && { NODE_PATH: '' }), ...environment },
      }),
    async open(running) {
      const port = await until('Electron', () => {
        if (running.hasEnded()) throw new Error(`Electron has ended:\n${running.output()}`)
        return /DevTools listening on ws:..127.0.0.1:(\d+)/.exec(running.output())?.[1]
      })
      browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE_MS, noDefaults: true })
      return browser.contexts()[0] as BrowserContext
    },
    // It has no console whose Ctrl+C could end it.
    quit: (_running, main) => main.evaluate('void desktopApi.window.quit()').catch(() => {}),
    close: async () => browser?.close(),
  }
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
