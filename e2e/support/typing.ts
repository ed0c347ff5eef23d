import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AccessibleDesktop, openAccessibleDesktop } from './accessible-desktop.ts'
import { type Display, openDisplay, until } from './display.ts'
import { type Program, startProgram } from './program.ts'

export interface Typing {
  display: Display
  desktop: AccessibleDesktop
  program: Program
  stop(): Promise<void>
}

/** The program in the background of a desktop whose fields it can read, as it is while somebody types elsewhere. */
export async function startTyping(settings: Record<string, unknown> = {}): Promise<Typing> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-typing-'))
  await using started = new AsyncDisposableStack()
  started.defer(() => rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 }))
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const desktop = started.adopt(await openAccessibleDesktop(display), (desktop) => desktop.stop())
  const program = await startProgram({
    args: ['--autostart'],
    dataFolder,
    display,
    environment: desktop.environment,
    settings: { language: 'en', onboardingCompleted: true, ...settings },
  })
  started.defer(async () => void (await program.stop()))
  for (const line of ['Main window shown', 'input-intelligence initialized']) {
    await until(line, () => program.output().includes(line))
  }
  const running = started.move()
  return { display, desktop, program, stop: () => running.disposeAsync() }
}
