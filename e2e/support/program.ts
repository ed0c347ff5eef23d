import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { type Display, end, logs, openDisplay, PATIENCE_MS, until } from './display.ts'
import { removeFolder } from './remove-folder.ts'

const root = join(import.meta.dirname, '../..')
const PORT_FILE = 'Chromium/DevToolsActivePort'

export interface Options {
  /** Settings as the settings file holds them, such as `{ language: 'en', theme: 'dark' }`; the first-run guide is over. */
  settings?: Record<string, unknown>
  args?: string[]
  environment?: Record<string, string>
  /** By default a new folder, deleted at the end. */
  dataFolder?: string
  display?: Display
  /** Another folder with a package.json and a build. */
  program?: string
  /** Not waiting for its services. */
  onlyWindow?: boolean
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
  const launch = (...args: string[]) =>
    spawn(
      join(root, 'node_modules/node/bin/node'),
      [join(root, 'desktop-stand-in/run.ts'), options.program ?? root, `--user-data-dir=${dataFolder}`, ...args],
      {
        stdio: ['ignore', 'pipe', 'pipe'],
        env: {
          NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
          ...process.env,
          ...options.environment,
          DISPLAY: display.name,
          STAND_IN_DEBUGGING_PORT: '0',
        },
      },
    )

  // An earlier run on the same data has left the port that it had.
  rmSync(join(dataFolder, PORT_FILE), { force: true })
  const child = launch(...(options.args ?? []))
  let printed = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (printed += text))

  const log = () => printed
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null
  logs.add(log)
  let browser: Browser | undefined
  const stop = async () => {
    logs.delete(log)
    await browser?.close()
    const code = await end(child)
    if (!options.display) await display.stop()
    if (!options.dataFolder) removeFolder(dataFolder)
    return code
  }

  try {
    browser = await connect(dataFolder, hasEnded)
    browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS)
    const page = (address: string) =>
      until(address, () =>
        browser
          ?.contexts()[0]
          ?.pages()
          .find((open) => open.url().includes(address)),
      )
    const main = await page('renderer/index.html')
    // Its page is there before the program hears keys and knows its account.
    await until('the end of its start', () => {
      if (hasEnded()) throw new Error('It ended while it started')
      return options.onlyWindow || hasStarted(printed)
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

/** By its log: the last service is there, or had to be spared. */
export const hasStarted = (log: string) => /\[bootstrap\] auto-update (initialized|failed)/.test(log)

async function connect(dataFolder: string, hasEnded: () => boolean): Promise<Browser> {
  const port = await until('Chromium', () => {
    if (hasEnded()) throw new Error('It ended at once')
    try {
      return readFileSync(join(dataFolder, PORT_FILE), 'utf8').split('\n')[0]
    } catch {
      return undefined
    }
  })
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE_MS })
}
