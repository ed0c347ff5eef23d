import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launchChromium } from '../../../desktop-stand-in/launch-chromium.ts'
import { logs, PATIENCE_MS, until } from '../display.ts'
import { hasStarted, type Options, type Program } from '../program.ts'
import { removeFolder } from '../remove-folder.ts'
import { pretendSpeechModel } from '../stand-ins.ts'
import { type WindowsMachine, type WindowsProcess, windowsPath } from './machine.ts'

export interface WindowsProgram extends Program {
  /** Ends it as the task manager does. */
  kill(): Promise<void>
}

/**
 * Starts the built program as a Windows program, with its data where Windows keeps them, or `program`, the folder of an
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
  const built = join(machine.program, 'dist')
  if (!existsSync(built)) symlinkSync(join(import.meta.dirname, '../../../dist'), built)

  // Chromium stays a program of this system, as the machine has none for Windows.
  const profile = mkdtempSync(join(tmpdir(), 'windows-pages-'))
  const context = await launchChromium(profile, {
    ignoreDefaultArgs: ['--hide-scrollbars'],
    args: ['--remote-debugging-port=0', '--allow-file-access-from-files', '--autoplay-policy=no-user-gesture-required'],
  })
  context.setDefaultTimeout(PATIENCE_MS)
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const launch = (values: string[]) =>
    machine.startScript('desktop-stand-in/run.ts', [windowsPath(program ?? machine.program), ...values], {
      environment: {
        STAND_IN_BROWSER: `http://127.0.0.1:${port}`,
        ...(!program && { SPEECH_ENGINE_SCRIPT: windowsPath(join(machine.folder, 'speech-engine.json')) }),
        ...environment,
      },
    })
  const running = launch(args)
  logs.add(running.output)
  const whileItRuns = <Found>(what: string, look: () => Found | undefined) =>
    until(what, () => {
      if (running.hasEnded()) throw new Error(`The program has ended:\n${running.output()}`)
      return look()
    })
  const page = (address: string) =>
    whileItRuns(address, () => context.pages().find((open) => open.url().includes(address)))
  const closePages = async () => {
    logs.delete(running.output)
    await context.close()
    removeFolder(profile)
  }
  try {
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
        // What Windows tells of Ctrl+C.
        const code = await end(running, 'SIGINT')
        await closePages()
        return code
      },
      async kill() {
        await end(running, 'SIGKILL')
        await closePages()
      },
    }
  } catch (thrown) {
    await closePages()
    throw thrown
  }
}

async function end({ pid, ended, hasEnded }: WindowsProcess, signal: 'SIGINT' | 'SIGKILL'): Promise<number | null> {
  if (!hasEnded()) process.kill(pid, signal)
  const patience = setTimeout(() => hasEnded() || process.kill(pid, 'SIGKILL'), PATIENCE_MS)
  const code = await ended
  clearTimeout(patience)
  return code
}
