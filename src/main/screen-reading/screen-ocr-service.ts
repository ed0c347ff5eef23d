import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { errorText } from '../../shared/errors/explain-error.ts'
import { causeOf, ErrorCode, errorFrom, reasonOf, VyraError } from '../../shared/errors.ts'
import { chooseOcrScale } from '../../shared/screen-reading/recognised-text.ts'
import { getLogger } from '../system/logger.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { kindOfFailure, type OverlayRequest, ScreenOcrActions } from './screen-ocr-actions.ts'
import type { ScreenOcrDeps } from './screen-ocr-ports.ts'
import { openSession, type ScreenOcrSession } from './screen-ocr-session.ts'
import { TemporaryFiles } from './temporary-files.ts'

const log = getLogger('ScreenOcrService')

interface ScreenOcrEvents {
  opened: [event: { sessionId: string }]
  closed: [event: { sessionId: string }]
}

/**
 * Freezes a display, has its text read, and does what the overlay's page asks for until the overlay
 * closes. One capture is open at a time.
 */
export class ScreenOcrService extends EventEmitter<ScreenOcrEvents> {
  readonly #deps: ScreenOcrDeps
  readonly #temporary: TemporaryFiles
  readonly #actions: ScreenOcrActions
  #session: ScreenOcrSession | undefined
  #isStarting = false
  #isAbandoned = false
  #languages: string[] | undefined

  constructor(deps: ScreenOcrDeps) {
    super()
    this.#deps = deps
    this.#temporary = new TemporaryFiles(deps.files)
    this.#actions = new ScreenOcrActions(deps, this.#temporary, {
      isOpen: (session) => this.#session === session,
      installedLanguages: () => this.#availableLanguages(),
      recogniseAgain: (session) => void this.#recognize(session),
    })
  }

  get isOpen(): boolean {
    return this.#session !== undefined
  }

  isSupported(): boolean {
    return this.#deps.engine.isSupported()
  }

  async toggle(): Promise<void> {
    if (this.#session) this.close()
    else await this.start()
  }

  async start(): Promise<void> {
    if (this.#isStarting || this.#session) return
    if (!this.isSupported()) {
      throw new VyraError(ErrorCode.ScreenOcrUnavailable, 'Screen OCR is not available on this platform')
    }
    this.#isStarting = true
    this.#isAbandoned = false
    try {
      await this.#open()
    } finally {
      this.#isStarting = false
    }
  }

  /** A capture that is still being taken opens nothing; answers whether there was one. */
  abandonStart(): boolean {
    this.#isAbandoned = true
    return this.#isStarting
  }

  close(): void {
    const session = this.#session
    if (!session) return
    this.#session = undefined
    session.abort.abort()
    this.#deps.overlay.hide()
    if (session.spoke) this.#deps.tts.stop()
    this.emit('closed', { sessionId: session.id })
    log.info('Screen OCR closed')
  }

  /** Answers through the overlay port; never rejects. */
  async handleRequest(sessionId: string, requestId: number, request: OverlayRequest): Promise<void> {
    const session = this.#session
    if (session?.id !== sessionId) {
      this.#deps.overlay.respond({ requestId, ok: false, error: 'invalid' })
      return
    }
    const answer = await this.#actions.perform(session, request).catch((thrown: unknown) => {
      const error = kindOfFailure(request.type, thrown)
      if (this.#session === session) {
        log.warn(`Screen OCR request "${request.type}" failed (${error}): ${causeOf(thrown)}`)
      }
      const isOfModel = error === 'llm' || request.type === 'refine-text'
      const saysMore = (isOfModel || error === 'export') && reasonOf(thrown) !== undefined
      return { ok: false, error, ...(saysMore && { text: errorText(thrown, getPopupTranslator()) }) } as const
    })
    if (this.#session === session) this.#deps.overlay.respond({ requestId, ...answer })
  }

  /** Resolves when no picture of the screen is left on the disk. */
  async dispose(): Promise<void> {
    this.abandonStart()
    this.close()
    this.removeAllListeners()
    await this.#temporary.allRemoved()
  }

  async #open(): Promise<void> {
    const shot = await this.#deps.capture().catch((thrown: unknown) => {
      throw errorFrom(thrown, ErrorCode.ScreenOcrCaptureFailed, 'Screen capture failed')
    })
    if (this.#isAbandoned) return
    const session = openSession(shot)
    this.#session = session
    try {
      this.#deps.overlay.show(shot.displayBounds, {
        sessionId: session.id,
        image: shot.png,
        width: shot.width,
        height: shot.height,
        languages: this.#languages ?? [],
        language: this.#deps.config.getOcrLanguage(),
        canSpeak: this.#deps.tts.isAvailable(),
        _i18n: this.#deps.strings(),
      })
    } catch (thrown) {
      this.close()
      throw thrown
    }
    this.emit('opened', { sessionId: session.id })
    log.info(`Screen OCR opened: ${shot.width}x${shot.height} at scale ${shot.scaleFactor}`)
    void this.#recognize(session)
  }

  async #recognize(session: ScreenOcrSession): Promise<void> {
    const { shot, id: sessionId, abort } = session
    const { engine, overlay, config } = this.#deps
    const round = ++session.recognitionRound
    const isCurrent = () => this.#session === session && session.recognitionRound === round
    const listing = this.#availableLanguages()
    try {
      const result = await this.#temporary.with(`${sessionId}-${randomUUID()}.png`, shot.png, (imagePath) =>
        engine.recognize({
          imagePath,
          language: config.getOcrLanguage(),
          scale: chooseOcrScale(shot.width, shot.height, shot.scaleFactor, engine.maxDimension),
          signal: abort.signal,
        }),
      )
      const languages = await listing
      if (!isCurrent()) return
      session.result = result
      overlay.sendRecognized({ sessionId, ok: true, result, languages })
      const { words, lines, language } = result
      log.info(`Screen OCR recognized ${words.length} word(s) in ${lines.length} line(s) [${language}]`)
    } catch (thrown) {
      if (!isCurrent()) return
      log.error(`Screen OCR recognition failed: ${causeOf(thrown)}`)
      const failure = errorFrom(thrown, ErrorCode.ScreenOcrRecognitionFailed, 'Screen OCR failed')
      overlay.sendRecognized({
        sessionId,
        ok: false,
        error: errorText(failure, getPopupTranslator()),
        languages: this.#languages ?? [],
      })
    }
  }

  /** Kept once it succeeded, for as long as the program runs. */
  async #availableLanguages(): Promise<string[]> {
    if (this.#languages) return this.#languages
    try {
      this.#languages = await this.#deps.engine.listLanguages()
      return this.#languages
    } catch (thrown) {
      log.warn(`OCR language list failed: ${causeOf(thrown)}`)
      return []
    }
  }
}

let service: ScreenOcrService | undefined

export function initScreenOcrService(deps: ScreenOcrDeps): ScreenOcrService {
  void service?.dispose()
  service = new ScreenOcrService(deps)
  return service
}
