import { mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { TIMING } from '../../src/shared/constants.ts'
import { type Display, openDisplay, until } from './display.ts'
import { type Options, type Program, startProgram } from './program.ts'
import { removeFolder } from './remove-folder.ts'
import { pretendSpeechModel } from './stand-ins.ts'
import { openTextWindow, type TextWindow } from './text-window.ts'

export interface Dictation {
  program: Program
  display: Display
  /** The window that has the focus, of another program. */
  window: TextWindow
  /** Holds the real dictation key while the recording plays from its start to its end. */
  speak(): Promise<void>
  /** The same with the command keys, which are pressed before and after. */
  command(): Promise<void>
  /** Waits for a new line of the program's log. */
  logged(line: RegExp, patience?: number): Promise<RegExpExecArray>
  stop(): Promise<void>
}

/** The default key of dictation, as the X display names it. */
export const DICTATION_KEY = 'Alt_R'
export const DICTATION_KEY_CODE = 108

interface DictationOptions extends Options {
  /** The engine as a user has it, with the models of this folder; by default a script, and a model that is pretended. */
  models?: string
  /** Whether it waits for that engine. */
  startsEngine?: boolean
}

/** The program beside a text window, with a recording in the microphone's place. */
export async function startDictation(recording: string, options: DictationOptions = {}): Promise<Dictation> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'vyra-dictation-'))
  if (options.models) symlinkSync(options.models, join(dataFolder, 'whisper-models'))
  else pretendSpeechModel(dataFolder, options.settings?.sttModelId as string | undefined)
  await using started = new AsyncDisposableStack()
  started.defer(() => removeFolder(dataFolder))
  const display = started.adopt(await openDisplay(), (display) => display.stop())
  const window = started.adopt(await openTextWindow(display), (window) => window.close())
  const program = await startProgram({
    // As at login, when its main window leaves the focus alone.
    args: ['--autostart'],
    ...options,
    dataFolder,
    display,
    settings: { defaultLLMAction: 'none', language: 'en', onboardingCompleted: true, ...options.settings },
    environment: {
      ...(!options.models && { SPEECH_ENGINE_SCRIPT: join(dataFolder, 'speech-engine.json') }),
      MICROPHONE_WAV: recording,
      ...options.environment,
    },
  })
  started.defer(async () => void (await program.stop()))
  await until('the main window', () => program.output().includes('Main window shown'))
  // It must have said what it can do without a model.
  if (options.startsEngine ?? options.models)
    await until('the speech engine', () => program.output().includes('Sidecar 헬스체크 성공'))
  await window.focus()

  const running = started.move()
  return { program, display, window, ...followDictations(program), stop: () => running.disposeAsync() }
}

export function followDictations({ output, display }: Program): Pick<Dictation, 'logged' | 'speak' | 'command'> {
  let read = output().length
  const logged = async (line: RegExp, patience?: number) => {
    const found = await until(`${line}`, () => line.exec(output().slice(read)) ?? undefined, patience)
    read += found.index + found[0].length
    return found
  }
  const speakBetween = async (begin: () => Promise<unknown>, end: () => Promise<unknown>) => {
    // The failure of an earlier dictation isn't this one's.
    read = output().length
    await begin()
    const begun = () => /Audio capture started|ZaredMode error/.test(output().slice(read))
    await until('the recording', begun)
    const [[line]] = await Promise.all([
      logged(/The recording has been played|ZaredMode error.*/, 3_600_000),
      // Anything shorter counts as a slip of the finger.
      pause(TIMING.MIN_AUDIO_DURATION),
    ])
    await end()
    if (line.startsWith('ZaredMode error')) throw new Error(line)
  }
  const hold = (type: 'keydown' | 'keyup') => () => display.run('xdotool', type, DICTATION_KEY)
  const pressCommandKeys = () => display.press(`ctrl+${DICTATION_KEY}`)
  return {
    logged,
    speak: () => speakBetween(hold('keydown'), hold('keyup')),
    command: () => speakBetween(pressCommandKeys, pressCommandKeys),
  }
}
