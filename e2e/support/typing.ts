import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AccessibleDesktop, openAccessibleDesktop } from './accessible-desktop.ts'
import { type Display, openDisplay, until } from './display.ts'
import { type Program, startProgram } from './program.ts'
import { removeFolder } from './remove-folder.ts'

export interface Typing {
  display: Display
  desktop: AccessibleDesktop
  program: Program
  stop(): Promise<void>
}

/** The program in the background of a desktop whose fields it can read, as it is while somebody types elsewhere. */
export async function startTyping(
  settings: Record<string, unknown> = {},
  environment: Record<string, string> = {},
): Promise<Typing> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-typing-'))
  await using started = new AsyncDisposableStack()
  started.defer(() => removeFolder(dataFolder))
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const desktop = started.adopt(await openAccessibleDesktop(display), (desktop) => desktop.stop())
  const program = await startProgram({
    args: ['--autostart'],
    dataFolder,
    display,
    environment: { ...desktop.environment, ...environment },
    settings: { language: 'en', onboardingCompleted: true, ...settings },
  })
  started.defer(async () => void (await program.stop()))
  await until('the main window', () => program.output().includes('Main window shown'))
  const running = started.move()
  return { display, desktop, program, stop: () => running.disposeAsync() }
}
