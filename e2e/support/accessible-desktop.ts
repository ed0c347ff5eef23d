import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromiumPath } from './chromium-path.ts'
import { type Display, end } from './display.ts'
import { removeFolder } from './remove-folder.ts'
import { openSessionBus } from './session-bus.ts'
import { openTextWindow, type TextWindow } from './text-window.ts'

/** A session bus with the accessibility bus on a test's display, so that focused fields can be read there. */
export interface AccessibleDesktop {
  /** What every program on this desktop needs in its environment, the product too. */
  environment: Record<string, string>
  /** Starts a program, and answers when it has a window with this title and the keyboard's focus. */
  open(title: string, program: string, ...values: string[]): Promise<ChildProcess>
  /** Mousepad, a GTK text editor, with this text in it and the caret at its start. */
  openEditor(text?: string): Promise<ChildProcess>
  /** One big field in Chromium, which its test can also read and empty directly. */
  openTextWindow(title?: string): Promise<TextWindow>
  /** Any other page in Chromium, found by its title. */
  openPage(title: string, page: string): Promise<ChildProcess>
  stop(): Promise<void>
}

export async function openAccessibleDesktop(display: Display): Promise<AccessibleDesktop> {
  const folder = mkdtempSync(join(tmpdir(), 'vyra-desktop-'))
  const environment: Record<string, string> = {
    DISPLAY: display.name,
    HOME: folder,
    XDG_RUNTIME_DIR: folder,
    XDG_CONFIG_HOME: join(folder, 'config'),
    // Settings of the tests' programs don't last.
    GSETTINGS_BACKEND: 'memory',
    NO_AT_BRIDGE: '0',
  }
  const bus = await openSessionBus(folder, environment)
  environment.DBUS_SESSION_BUS_ADDRESS = bus.address
  const programs: ChildProcess[] = []
  const windows: TextWindow[] = []

  const open: AccessibleDesktop['open'] = async (title, program, ...values) => {
    const child = spawn(program, values, { env: { ...process.env, ...environment }, stdio: 'ignore' })
    programs.push(child)
    await display.activate(title)
    return child
  }

  return {
    environment,
    open,
    openEditor(text = '') {
      const name = `letter-${programs.length}.txt`
      writeFileSync(join(folder, name), text)
      return open(name, 'mousepad', '--disable-server', join(folder, name))
    },
    async openTextWindow(title) {
      const window = await openTextWindow(display, title, environment)
      windows.push(window)
      return window
    },
    openPage(title, page) {
      const profile = mkdtempSync(join(folder, 'browser-'))
      const values = ['--no-first-run', '--test-type', `--user-data-dir=${profile}`, '--ozone-platform=x11']
      // Else the desktop's keyring asks for a password over the page.
      values.push('--password-store=basic')
      if (process.getuid?.() === 0) values.push('--no-sandbox')
      return open(title, chromiumPath(), ...values, `--app=data:text/html,${encodeURIComponent(page)}`)
    },
    async stop() {
      for (const window of windows.splice(0)) await window.close()
      for (const program of programs.splice(0).reverse()) await end(program)
      await bus.stop()
      removeFolder(folder)
    },
  }
}
