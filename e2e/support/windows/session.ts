import { join } from 'node:path'
import { type EngineScript, writeScript } from '../../../speech-engine/script.ts'
import { type Dictation, followDictations } from '../dictation.ts'
import { openDisplay, until } from '../display.ts'
import { SPEECH } from '../stand-ins.ts'
import { openWindowsMachine, type WindowsMachine, windowsPath } from './machine.ts'
import { startWindowsProgram, type WindowsProgram } from './program.ts'

/** The program in the background of a Windows on which somebody works, with a recording in the microphone's place. */
export interface WindowsSession extends Pick<Dictation, 'speak' | 'logged'> {
  machine: WindowsMachine
  program: WindowsProgram
  engine(script: EngineScript): void
  /** Makes a request as the main window does: `ask('config.set', { key, value })`. */
  ask<Answer = unknown>(request: string, argument?: unknown): Promise<Answer>
  set(settings: Record<string, unknown>): Promise<void>
  /** Waits until the focused field holds just this. */
  reads(text: string): Promise<void>
  stop(): Promise<void>
}

export async function startWindowsSession(settings: Record<string, unknown> = {}): Promise<WindowsSession> {
  await using started = new AsyncDisposableStack()
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const machine = started.adopt(await openWindowsMachine(display), (machine) => machine.stop())
  const program = await startWindowsProgram(machine, {
    args: ['--autostart'],
    settings: { language: 'en', defaultLLMAction: 'none', ...settings },
    environment: { MICROPHONE_WAV: windowsPath(SPEECH), MICROPHONE_SPEED: '3' },
  })
  started.defer(async () => void (await program.stop()))
  await until('the speech engine', () => program.output().includes('STT 초기화 완료'))
  const ask: WindowsSession['ask'] = async (request, argument) => {
    const call = `desktopApi.${request}(${JSON.stringify(argument) ?? ''})`
    const answer = (await program.main.evaluate(call)) as { success: boolean; data: never; error?: Error }
    if (!answer.success) throw new Error(answer.error?.message)
    return answer.data
  }
  const running = started.move()
  return {
    machine,
    program,
    ...followDictations(program),
    engine: (script) => writeScript(join(machine.folder, 'speech-engine.json'), script),
    ask,
    async set(settings) {
      for (const [key, value] of Object.entries(settings)) await ask('config.set', { key, value })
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
    stop: () => running.disposeAsync(),
  }
}
