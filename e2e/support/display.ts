import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** An X display of its own with a window manager, so that tests run side by side and on machines without a screen. */
export interface Display {
  name: string
  /** Runs an X program on the display and answers what it printed. */
  run(program: string, ...values: string[]): Promise<string>
  /** Real key strokes to whichever window has the focus: `press('ctrl+a', 'Delete')`. */
  press(...keys: string[]): Promise<void>
  type(text: string): Promise<void>
  /** What can be pasted, or nothing. */
  copied(): Promise<string>
  screenshot(path: string): Promise<void>
  /** Waits for a visible window with this title, a regular expression, and answers its number. */
  findWindow(title: string): Promise<string>
  /** Gives that window the keyboard. */
  activate(title: string): Promise<void>
  stop(): Promise<void>
}

/** How long a step may take on a busy machine, which isn't a fault. */
export const PATIENCE_MS = 180_000

export async function openDisplay(size = '1400x900'): Promise<Display> {
  // Otherwise it starts anew whenever its only client leaves, and may drop the window manager that just arrives.
  const lasting = '-noreset'
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp', lasting], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data')
  const name = `:${String(number).trim()}`
  const environment = { ...process.env, DISPLAY: name }
  const manager = spawn('openbox', ['--sm-disable', '--config-file', join(import.meta.dirname, 'openbox.xml')], {
    env: environment,
    stdio: 'ignore',
  })
  const answer = async (program: string, ...values: string[]) =>
    (await run(program, values, { env: environment, timeout: PATIENCE_MS })).stdout.trim()
  const stop = async () => {
    await end(manager)
    await end(server)
  }
  await until('a window manager', () => answer('xdotool', 'get_num_desktops').catch(() => undefined)).catch(
    async (failure) => {
      await stop()
      throw failure
    },
  )

  // The search fails when some other window vanishes under it.
  const search = (title: string) => answer('xdotool', 'search', '--onlyvisible', '--name', title).catch(() => '')
  const findWindow = (title: string) => until(`the window "${title}"`, async () => (await search(title)).split('\n')[0])

  return {
    name,
    run: answer,
    press: async (...keys) => void (await answer('xdotool', 'key', '--delay', '30', ...keys)),
    type: async (text) => void (await answer('xdotool', 'type', '--delay', '10', text)),
    // A program that is asked just as another one copies may never answer.
    copied: () => answer('timeout', '10', 'xclip', '-selection', 'clipboard', '-o').catch(() => ''),
    screenshot: async (path) => void (await answer('import', '-window', 'root', path)),
    findWindow,
    activate: async (title) => void (await answer('xdotool', 'windowactivate', '--sync', await findWindow(title))),
    stop,
  }
}

/** Ends a process, by force if it doesn't go. */
export async function end(child: ChildProcess): Promise<number | null> {
  if (child.exitCode !== null || child.signalCode !== null) return child.exitCode
  const gone = once(child, 'exit')
  child.kill('SIGTERM')
  const force = setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS)
  await gone
  clearTimeout(force)
  return child.exitCode
}

/** What each running program has printed. */
export const logs = new Set<() => string>()

export const lastPrinted = () => [...logs].map((log) => log().split('\n').slice(-40).join('\n')).join('\n\n')

/** Waits until `look` finds something. */
export async function until<Found>(
  what: string,
  look: () => Found | undefined | Promise<Found | undefined>,
  patience = PATIENCE_MS,
): Promise<NonNullable<Found>> {
  const deadline = Date.now() + patience
  for (;;) {
    const found = await look()
    if (found) return found
    if (Date.now() > deadline) {
      throw new Error(`Waited ${patience / 1000} s in vain for ${what}\n\n${lastPrinted()}`)
    }
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}
