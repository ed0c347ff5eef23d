import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { electron, programFor } from '../../scripts/real-electron/places.ts'
import { type Display, end, logs, openDisplay, PATIENCE_MS, until } from './display.ts'
import { removeFolder } from './remove-folder.ts'

const root = join(import.meta.dirname, '../..')
/** A keyring would ask for a password over the windows. */
const SWITCHES = ['--no-sandbox', '--remote-debugging-port=0', '--password-store=basic']
const PORT_FILE = 'DevToolsActivePort'

export interface Options {
  /** Settings as the settings file holds them, such as `{ language: 'en', theme: 'dark' }`; the first-run guide is over. */
  settings?: Record<string, unknown>
  args?: string[]
  environment?: Record<string, string>
  /** By default a new folder, deleted at the end. */
  dataFolder?: string
  display?: Display
  /** Another folder with a package.json and a build, or the file that starts an installed program. */
  program?: string
  /** Alone this long: who watches a start from its beginning makes it slower. It may not be ready then. */
  undisturbedMs?: number
}

export interface Program {
  /** The main process. */
  pid: number
  dataFolder: string
  display: Display
  /** The main window's page. */
  main: Page
  /** A popup's page, such as "recording-tip"; waits until the program opens it. */
  popup(name: string): Promise<Page>
  /** Everything that the program printed so far. */
  output(): string
  /** Starts the program once more on the same data; answers its exit code. */
  startAgain(...args: string[]): Promise<number | null>
  /** Answers the exit code of a polite end. */
  stop(): Promise<number | null>
}

/** Starts the built program as a person has it, with its own data and display. */
export async function startProgram(options: Options = {}): Promise<Program> {
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), 'vyra-e2e-'))
  if (options.settings || !options.dataFolder) {
    mkdirSync(dataFolder, { recursive: true })
    const settings = { onboardingCompleted: true, ...options.settings }
    writeFileSync(join(dataFolder, 'vyra-voice-config.json'), JSON.stringify(settings))
  }
  const display = options.display ?? (await openDisplay())
  const program = options.program ?? programFor()
  const [executable, ...folder] = statSync(program).isFile() ? [program] : [electron, program]
  const launch = (...args: string[]) =>
    spawn(executable, [...SWITCHES, ...folder, `--user-data-dir=${dataFolder}`, ...args], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
        ...process.env,
        // Or the desktop would open sign-in links with this program from now on.
        XDG_DATA_HOME: dataFolder,
        ...options.environment,
        DISPLAY: display.name,
      },
    })

  // An earlier run on the same data has left the port that it had.
  const portFile = join(dataFolder, PORT_FILE)
  rmSync(portFile, { force: true })
  const child = launch(...(options.args ?? []))
  let printed = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (printed += text))

  const log = () => printed
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null
  logs.add(log)
  let browser: Browser | undefined
  const stop = async () => {
    // Electron answers this only when it has ended.
    void browser?.close()
    const code = await end(child)
    // What a program did last that had to be killed tells why.
    if (child.signalCode !== 'SIGKILL') logs.delete(log)
    if (!options.display) await display.stop()
    if (!options.dataFolder) removeFolder(dataFolder)
    return code
  }

  try {
    if (options.undisturbedMs) await new Promise((resolve) => setTimeout(resolve, options.undisturbedMs))
    browser = await connect(portFile, hasEnded)
    browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS)
    const page = (address: string) => until(address, () => findPage(browser, address))
    const main = await page('renderer/index.html')
    // Its page is there before the program hears keys and knows its account.
    await until('the end of its start', () => {
      if (hasEnded()) throw new Error('It ended while it started')
      return options.undisturbedMs !== undefined || hasStarted(printed)
    })
    return {
      pid: child.pid ?? 0,
      dataFolder,
      display,
      main,
      popup: (name) => page(`popups/${name}/index.html`),
      output: log,
      startAgain: async (...args) => {
        const again = launch(...args)
        return new Promise((resolve) => again.once('exit', resolve))
      },
      stop,
    }
  } catch (thrown) {
    await stop()
    throw new Error(`The program didn't come up: ${thrown}\n${printed}`)
  }
}

/** Makes a request as the main window's pages do: `ask(program, 'config.set', { key, value })`. */
export async function ask<Answer>(
  program: Pick<Program, 'main'>,
  request: string,
  argument: unknown = undefined,
): Promise<Answer> {
  const { success, data, error } = (await program.main.evaluate(
    `desktopApi.${request}(${JSON.stringify(argument) ?? ''})`,
  )) as { success: boolean; data: Answer; error?: { message: string } }
  if (!success) throw new Error(error?.message)
  return data
}

const findPage = (browser: Browser | undefined, address: string) =>
  browser
    ?.contexts()[0]
    ?.pages()
    .find((open) => open.url().includes(address))

/** A page that has crashed and come again, which only a new connection sees. */
export async function pageAfterCrash({ dataFolder }: Program, address: string): Promise<Page> {
  const browser = await connect(join(dataFolder, PORT_FILE), () => false)
  return until(address, () => findPage(browser, address))
}

/** By its log: the last service is there, or had to be spared, and the keys are heard. */
export const hasStarted = (log: string) =>
  /\[bootstrap\] auto-update (initialized|failed)/.test(log) && log.includes('uiohook started')

async function connect(portFile: string, hasEnded: () => boolean): Promise<Browser> {
  const port = await until('Chromium', () => {
    if (hasEnded()) throw new Error('It ended at once')
    try {
      return readFileSync(portFile, 'utf8').split('\n')[0]
    } catch {
      return undefined
    }
  })
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
    timeout: PATIENCE_MS,
    // Electron knows nothing of the folder for downloads that is set by default.
    noDefaults: true,
  })
}
