import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { promisify } from 'node:util'
import { app } from 'electron'
import { errorText } from '../../shared/errors/explain-error.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { knownLanguageOf } from '../../shared/language/text-language.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { isOnSearchPath } from '../system/paths.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { showResultPopup } from '../windows/result-popup.ts'
import {
  buildEspeakCommand,
  buildMacSayCommand,
  buildWindowsSapiCommand,
  findMacVoice,
  type TTSCommand,
} from './tts-command.ts'

const log = getLogger('TTSPlaybackService')

interface TTSEvents {
  started: []
  finished: []
  stopped: []
  /** Once for all the texts that were waiting. */
  failed: [unknown]
}

interface Passage {
  text: string
  language: string
}

type StartProcess = (command: TTSCommand) => ChildProcess

const startProcess: StartProcess = ({ command, args, extraEnv }) =>
  spawn(command, args, { env: { ...process.env, ...extraEnv }, windowsHide: true })

/** Reads texts aloud, one after another, with the operating system's own voice. */
export class TTSPlaybackService extends EventEmitter<TTSEvents> {
  readonly #platform: NodeJS.Platform
  readonly #start: StartProcess
  #speaking = false
  #queue: Passage[] = []
  #current: ChildProcess | null = null
  /** Rises with every stop, which ends only what began before it. */
  #generation = 0

  constructor(platform: NodeJS.Platform = process.platform, start: StartProcess = startProcess) {
    super()
    this.#platform = platform
    this.#start = start
  }

  get isSpeaking(): boolean {
    return this.#speaking
  }

  /** Linux has a voice only where one was installed. */
  get isAvailable(): boolean {
    if (this.#platform === 'linux') return isOnSearchPath('espeak-ng')
    return this.#platform === 'darwin' || this.#platform === 'win32'
  }

  /** Resolves when nothing is spoken any more, whoever asked for it. */
  async whenQuiet(): Promise<void> {
    if (!this.#speaking) return
    await new Promise<void>((resolve) => {
      const end = () => {
        this.off('finished', end)
        this.off('stopped', end)
        resolve()
      }
      this.on('finished', end)
      this.on('stopped', end)
    })
  }

  /** Resolves when the queue has been spoken, or at once where it is being spoken already. */
  async speak(text: string): Promise<void> {
    const trimmed = text.trim()
    if (!trimmed) throw new VyraError(ErrorCode.TTSTextEmpty, 'TTS text is empty')
    await this.speakSentences([trimmed])
  }

  async speakSentences(sentences: readonly string[]): Promise<void> {
    const language = knownLanguageOf(sentences.join(' ')) ?? configGet('language')
    // Windows takes a second to start its voice, which would be heard between any two sentences.
    const texts = this.#platform === 'win32' ? [sentences.join(' ')] : sentences
    this.#queue.push(...texts.map((text) => ({ text: text.trim(), language })).filter(({ text }) => text))
    await this.#drain()
  }

  stop(): void {
    this.#generation += 1
    this.#queue = []
    this.#current?.kill()
    this.#current = null
    this.#speaking = false
    this.emit('stopped')
  }

  dispose(): void {
    this.stop()
    this.removeAllListeners()
  }

  async #drain(): Promise<void> {
    if (this.#speaking) return
    const generation = this.#generation
    this.#speaking = true
    this.emit('started')
    let hasFailed = false
    while (generation === this.#generation) {
      const passage = this.#queue.shift()
      if (!passage) {
        this.#speaking = false
        this.emit('finished')
        return
      }
      try {
        await this.#speakOne(passage)
      } catch (thrown) {
        log.warn('TTS playback failed for segment:', thrown)
        if (!hasFailed) this.emit('failed', thrown)
        hasFailed = true
      }
    }
  }

  #commandFor(text: string, language: string, macVoice: string | undefined): TTSCommand {
    const speed = configGet('ttsSpeed')
    if (this.#platform === 'win32') return buildWindowsSapiCommand(text, speed, language)
    if (this.#platform === 'darwin') return buildMacSayCommand(text, speed, macVoice)
    return buildEspeakCommand(text, speed, language)
  }

  async #speakOne({ text, language }: Passage): Promise<void> {
    const generation = this.#generation
    const macVoice = this.#platform === 'darwin' ? await macVoiceFor(language) : undefined
    if (generation !== this.#generation) return
    const command = this.#commandFor(text, language, macVoice)
    const child = this.#start(command)
    this.#current = child
    await new Promise<void>((resolve, reject) => {
      const end = (failure?: string) => {
        if (this.#current === child) this.#current = null
        if (!failure || generation !== this.#generation) return resolve()
        const error = new VyraError(ErrorCode.ConversationTTSFailed, failure)
        reject(this.#platform === 'win32' ? error.because('error.powershell') : error)
      }
      child.once('error', (error) => end(`TTS error: ${error.message}`))
      child.once('close', (code) => end(code === 0 ? undefined : `TTS exited with code ${code}`))
      // Unread output would fill the pipe and hold the voice.
      child.stdout?.resume()
      child.stderr?.resume()
      // A voice that is stopped or missing reads no further; its own events tell of that.
      child.stdin?.on('error', () => {})
      child.stdin?.end(command.input)
    })
  }
}

/** By itself a Mac reads everything in the voice of its own language. */
async function macVoiceFor(language: string): Promise<string | undefined> {
  if (app.getLocale().startsWith(language)) return undefined
  const { stdout } = await promisify(execFile)('say', ['-v', '?']).catch(() => ({ stdout: '' }))
  return findMacVoice(stdout, language)
}

let service: TTSPlaybackService | undefined

export function getTTSPlaybackService(): TTSPlaybackService {
  if (!service) {
    const created = new TTSPlaybackService()
    getShutdownRegistry().register({ name: 'speech-output', dispose: () => created.dispose() })
    created.on('failed', (failure) => {
      const t = getPopupTranslator()
      showResultPopup(errorText(failure, t), undefined, t('screenOcr.speak'))
    })
    service = created
  }
  return service
}
