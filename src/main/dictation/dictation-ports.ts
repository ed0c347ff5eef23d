import type { DictationAction, ScreenContext, ZaredSession } from '../../shared/dictation/session.ts'
import type { AudioCaptureService } from '../audio/audio-capture-service.ts'
import type { RecordingStore } from '../audio/recording-store.ts'
import type { KeyBindingTriggerEvent } from '../keys/binding-trigger.ts'
import type { ModelRoute, ZaredLlmRoute } from './dictation-route.ts'

/** What a dictation asks of the speech engines. */
export interface DictationSpeech {
  getActiveProvider(): string
  isEngineMissing(): boolean
  getMissingModel(): string | null
  ensureReady(): Promise<void>
  supportsPartial(): boolean
  transcribePartial(
    audio: Uint8Array,
    options: { language?: string; vadFilter?: boolean; signal?: AbortSignal },
  ): Promise<string>
  transcribe(
    audio: Uint8Array,
    options: { language?: string; initialPrompt?: string },
  ): Promise<{ text: string; language?: string }>
}

export interface FailedDictation {
  session: ZaredSession
  errorCode: number
  audioPath: string | null
}

export interface DictationText {
  sttHint(): string
  correctDictionary(text: string): string
  correctLearned(text: string): Promise<string>
  correct(text: string): string
  clean(text: string, language: string | undefined): string
  /** The spoken command in a transcript, or null; `always` for the command hotkey. */
  matchCommand(text: string, always: boolean): CommandMatch | null
}

interface CommandMatch {
  instructionId: string
  cleanedText: string
}

export interface DictationLanguage {
  resolveRoute(actionId: DictationAction, overrideInstructionId: string | null): ZaredLlmRoute
  /** The text is to stay the speaker's own, only written better. */
  isPolishing(route: ModelRoute): boolean
  /**
   * Runs a route that uses a model and answers its text. `heard` is the language that the recogniser found, `ownWords`
   * the input without what the screen shows.
   */
  process(route: ModelRoute, input: string, signal: AbortSignal, heard?: string, ownWords?: string): Promise<string>
}

interface DictationScreen {
  isEnabled(): boolean
  windowContext(): Promise<ScreenContext>
  /** Fails when it must know, and what is selected can't be read. */
  selectedText(options: { mustKnow: boolean }): Promise<string | null>
  buildPrompt(context: ScreenContext, text: string): string
}

interface DictationOutput {
  isAutomatic(): boolean
  /** Whether the text will come into a password field. */
  isSecret(): Promise<boolean>
  /** An answer for the selected text goes in as the model wrote it, dictated words are joined to those around. */
  insert(text: string, options: { isAnswer: boolean }): Promise<unknown>
  isClaimed(sessionId: string): boolean
}

type TriggerListener = (event: KeyBindingTriggerEvent) => void

/** The other subsystems, as far as a dictation needs them. */
export interface DictationPorts {
  keys: {
    on(event: 'triggered', listener: TriggerListener): unknown
    off(event: 'triggered', listener: TriggerListener): unknown
  }
  speech: DictationSpeech
  capture: Pick<AudioCaptureService, 'start' | 'stop' | 'on' | 'off'>
  recordings: RecordingStore
  text: DictationText
  language: DictationLanguage
  screen: DictationScreen
  output: DictationOutput
  captions: { getState(): string; start(): Promise<unknown>; stop(owner: 'user'): Promise<unknown> }
  meetings: { getState(): string }
  /** Keeps what was said when the recogniser or the model failed, so that nothing spoken is lost. */
  keepFailedDictation(failed: FailedDictation): Promise<void>
  sttLanguage(): string | undefined
}
