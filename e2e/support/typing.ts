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
  const ends: (() => unknown)[] = [() => rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 })]
  const stop = async () => {
    for (const end of ends.splice(0).reverse()) await end()
  }
  try {
    const display = await openDisplay()
    ends.push(() => display.stop())
    const desktop = await openAccessibleDesktop(display)
    ends.push(() => desktop.stop())
    const program = await startProgram({
      args: ['--autostart'],
      dataFolder,
      display,
      environment: desktop.environment,
      settings: { language: 'en', onboardingCompleted: true, ...settings },
    })
    ends.push(() => program.stop())
    for (const line of ['Main window shown', 'input-intelligence initialized']) {
      await until(line, () => program.output().includes(line))
    }
    return { display, desktop, program, stop }
  } catch (thrown) {
    await stop()
    throw thrown
  }
}
