import { existsSync, readFileSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { configGet, configSet, onConfigChanged } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getSoundPath } from '../system/paths.ts'
import { playWavNative } from './native-wav-player.ts'

const SOUND_FILES = {
  'recording-start': 'recording-start.wav',
  'recording-stop': 'recording-stop.wav',
  error: 'error.wav',
  cancel: 'error.wav',
  chime: 'recording-stop.wav',
} as const

export type SoundName = keyof typeof SOUND_FILES

interface SoundSettings {
  read(): boolean
  write(enabled: boolean): void
  subscribe(listener: (enabled: boolean) => void): () => void
}

interface SoundOutput {
  resolvePath(fileName: string): string
  /** The file's bytes, or undefined where there is no such file. */
  load(path: string): Uint8Array | undefined
  play(path: string): void
}

const configSoundSettings: SoundSettings = {
  read: () => configGet('soundEnabled'),
  write: (enabled) => configSet('soundEnabled', enabled),
  subscribe: (listener) =>
    onConfigChanged(({ key, value }) => {
      if (key === 'soundEnabled' && typeof value === 'boolean') listener(value)
    }),
}

const fileSoundOutput: SoundOutput = {
  resolvePath: getSoundPath,
  load: (path) => (existsSync(path) ? readFileSync(path) : undefined),
  play: playWavNative,
}

const log = getLogger('SoundEffectService')
const stateText = (enabled: boolean) => (enabled ? 'enabled' : 'disabled')

/** The short cues of dictation, captions and conversation. A sound that can't be played is skipped. */
export class SoundEffectService {
  readonly #settings: SoundSettings
  readonly #output: SoundOutput
  readonly #playable = new Set<SoundName>()
  #enabled = true
  #unsubscribe: () => void = () => undefined

  constructor(settings: SoundSettings = configSoundSettings, output: SoundOutput = fileSoundOutput) {
    this.#settings = settings
    this.#output = output
  }

  initialize(): void {
    this.#enabled = this.#settings.read()
    this.#unsubscribe()
    this.#unsubscribe = this.#settings.subscribe((enabled) => {
      if (enabled === this.#enabled) return
      this.#enabled = enabled
      log.info(`Sound effects ${stateText(enabled)} (config changed)`)
    })
    for (const [name, fileName] of Object.entries(SOUND_FILES) as [SoundName, string][]) {
      const path = this.#output.resolvePath(fileName)
      try {
        if (this.#output.load(path)) this.#playable.add(name)
        else log.debug(`Sound file not found: ${path}`)
      } catch (thrown) {
        log.warn(`Sound "${name}" can't be read: ${causeOf(thrown)}`)
      }
    }
    log.info(`SoundEffectService initialized (${this.#playable.size} sounds cached, enabled: ${this.#enabled})`)
  }

  play(sound: SoundName): void {
    if (!this.#enabled) return
    if (this.#playable.has(sound)) this.#output.play(this.#output.resolvePath(SOUND_FILES[sound]))
    else log.debug(`Sound not cached, skipping: ${sound}`)
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled
    this.#settings.write(enabled)
    log.info(`Sound effects ${stateText(enabled)}`)
  }

  isEnabled(): boolean {
    return this.#enabled
  }

  dispose(): void {
    this.#unsubscribe()
    this.#playable.clear()
    log.info('SoundEffectService disposed')
  }
}

let service: SoundEffectService | undefined

export function getSoundEffectService(): SoundEffectService {
  service ??= new SoundEffectService()
  return service
}
