import { join } from 'node:path'
import { type EngineScript, writeScript } from '../../../speech-engine/script.ts'
import { type Dictation, followDictations } from '../dictation.ts'
import { openDisplay, until } from '../display.ts'
import { ask } from '../program.ts'
import { SPEECH } from '../stand-ins.ts'
import { openWindowsMachine, type WindowsMachine, windowsPath } from './machine.ts'
import { startWindowsProgram, type WindowsProgram } from './program.ts'

/** The program in the background of a Windows on which somebody works, with a recording in the microphone's place. */
export interface WindowsSession extends Pick<Dictation, 'speak' | 'command' | 'logged'> {
  machine: WindowsMachine
  /** Another one after each `restart`. */
  program: WindowsProgram
  /** Ends the program if it still runs, and starts it anew on its data. */
  restart(): Promise<void>
  engine(script: EngineScript): void
  /** Makes a request as the main window does: `ask('config.set', { key, value })`. */
  ask<Answer = unknown>(request: string, argument?: unknown): Promise<Answer>
  set(settings: Record<string, unknown>): Promise<void>
  /** Waits until the focused field holds just this. */
  reads(text: string): Promise<void>
  stop(): Promise<void>
}

export async function startWindowsSession(
  settings: Record<string, unknown> = {},
  { program: installed, recording = SPEECH }: { program?: string; recording?: string } = {},
): Promise<WindowsSession> {
  await using started = new AsyncDisposableStack()
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const machine = started.adopt(await openWindowsMachine(display), (machine) => machine.stop())
  const start = async (firstSettings?: Record<string, unknown>) => {
    const program = await startWindowsProgram(machine, {
      program: installed,
      args: ['--autostart'],
      settings: firstSettings,
      environment: { MICROPHONE_WAV: windowsPath(recording), MICROPHONE_SPEED: '3' },
    })
    // The model that an installer brings is loaded when somebody speaks.
    const isReady = installed ? 'Sidecar 헬스체크 성공' : 'STT 초기화 완료'
    await until('the speech engine', () => program.output().includes(isReady))
    return { program, ...followDictations(program) }
  }
  const running = await start({ language: 'en', defaultLLMAction: 'none', ...settings })
  started.defer(async () => void (await session.program.stop()))
  const ending = started.move()
  const session: WindowsSession = {
    machine,
    ...running,
    async restart() {
      await session.program.stop()
      Object.assign(session, await start())
    },
    engine: (script) => writeScript(join(machine.folder, 'speech-engine.json'), script),
    ask: (request, argument) => ask(session.program, request, argument),
    async set(changes) {
      for (const [key, value] of Object.entries(changes)) await session.ask('config.set', { key, value })
    },
    async reads(text) {
      let last = ''
      const look = async () => {
        last = await machine.desk.text()
        return last === text
      }
      await until(`"${text}"`, look).catch((failure) => {
        throw new Error(`The field holds "${last}"\n${failure.message}`)
      })
    },
    stop: () => ending.disposeAsync(),
  }
  return session
}
