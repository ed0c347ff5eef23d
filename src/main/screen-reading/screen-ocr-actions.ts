import { randomUUID } from 'node:crypto'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { withoutBold } from '../../shared/language/markdown-reading.ts'
import type { Rectangle } from '../../shared/popups/placement.ts'
import type { ScreenOcrAnswer, ScreenOcrErrorKind } from '../../shared/screen-reading/overlay-messages.ts'
import { clampRect, wordsRelativeTo } from '../../shared/screen-reading/recognised-text.ts'
import { buildSearchablePdfHtml } from '../../shared/screen-reading/searchable-pdf.ts'
import { getLogger } from '../system/logger.ts'
import { isPrecisionOutputWithinBounds, unwrapOcrCodeFence } from './precision-output.ts'
import { recognitionFailure } from './recognition-failure.ts'
import type { SavedKind, ScreenOcrDeps } from './screen-ocr-ports.ts'
import type { ScreenOcrSession } from './screen-ocr-session.ts'
import type { TemporaryFiles } from './temporary-files.ts'

const log = getLogger('ScreenOcrService')

const SCREEN_OCR_MAX_LLM_CHARS = 12_000
const LLM_TIMEOUT_MS = 90_000
const SCREEN_OCR_SEARCH_URL = 'https://duckduckgo.com/?q='
const MAX_QUERY_LENGTH = 300
/** Models like to write Markdown, which the overlay and most programs that it is pasted into show as it is. */
const MARKUP = /`+|^#{1,6} +/gm

/** As it comes from the page: only the type has been looked at. */
export type OverlayRequest = { type: string } & Record<string, unknown>

/** What the actions need of the capture that they belong to. */
interface SessionPort {
  isOpen(session: ScreenOcrSession): boolean
  installedLanguages(): Promise<string[]>
  recogniseAgain(session: ScreenOcrSession): void
}

/** What the user does with the frozen screen. */
export class ScreenOcrActions {
  readonly #deps: ScreenOcrDeps
  readonly #temporary: TemporaryFiles
  readonly #port: SessionPort

  constructor(deps: ScreenOcrDeps, temporary: TemporaryFiles, port: SessionPort) {
    this.#deps = deps
    this.#temporary = temporary
    this.#port = port
  }

  async perform(session: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    const { clipboard, tts } = this.#deps
    switch (request.type) {
      case 'copy-text':
        await clipboard.writeText(textOf(request))
        return { ok: true }
      case 'copy-image':
        await clipboard.writeImage(imageOf(session, areaOf(session, request)))
        return { ok: true }
      case 'save-image':
        return this.#saveImage(session, request)
      case 'save-pdf':
        return this.#savePdf(session, request)
      case 'refine-text':
        return this.#refineText(session, request)
      case 'translate':
        return this.#translate(session, request)
      case 'summarize':
        return this.#summarize(session, request)
      case 'speak':
        return this.#speak(session, request)
      case 'stop-speak':
        tts.stop()
        return { ok: true }
      case 'open-link':
        return this.#open(String(request.url))
      case 'search-web':
        return this.#open(SCREEN_OCR_SEARCH_URL + encodeURIComponent(queryFrom(textOf(request))))
      case 'set-language':
        return this.#setLanguage(session, String(request.language))
      default:
        return { ok: false, error: 'invalid' }
    }
  }

  async #saveImage(session: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    const image = imageOf(session, areaOf(session, request))
    const path = await this.#askSavePath('png')
    if (!path) return { ok: true, cancelled: true }
    await this.#deps.files.write(path, image)
    return { ok: true }
  }

  async #savePdf(session: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    const area = areaOf(session, request)
    const image = imageOf(session, area)
    const { width, height } = area ?? session.shot
    const { result } = session
    const words = result ? wordsRelativeTo(result, area ?? { x: 0, y: 0, width, height }) : []
    const path = await this.#askSavePath('pdf')
    if (!path) return { ok: true, cancelled: true }
    const html = buildSearchablePdfHtml({
      imageDataUrl: `data:image/png;base64,${Buffer.from(image).toString('base64')}`,
      width,
      height,
      words,
      language: result?.language ?? '',
    })
    await this.#temporary.with(`${session.id}-${randomUUID()}.html`, html, async (htmlPath) =>
      this.#deps.files.write(path, await this.#deps.renderPdf(htmlPath)),
    )
    return { ok: true }
  }

  #askSavePath(kind: SavedKind): Promise<string | undefined> {
    const now = new Date(this.#deps.now?.() ?? Date.now())
    return this.#deps.files.askSavePath(kind, `screen-${fileStamp(now)}.${kind}`)
  }

  async #refineText(session: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    if (session.precisionPending) return { ok: false, error: 'invalid' }
    const source = textOf(request)
    const image = imageOf(session, areaOf(session, request))
    session.precisionPending = true
    try {
      const raw = await this.#temporary.with(`${session.id}-precision-${randomUUID()}.png`, image, async (imagePath) =>
        this.#port.isOpen(session)
          ? this.#deps.precision.recognize({
              imagePath,
              signal: session.abort.signal,
              maxOutputTokens: 2 * source.length,
            })
          : '',
      )
      return { ok: true, text: cleanPrecisionOutput(raw, source) }
    } catch (thrown) {
      if (thrown instanceof VyraError) throw thrown
      throw recognitionFailure(`Precision OCR failed: ${causeOf(thrown)}`)
    } finally {
      session.precisionPending = false
    }
  }

  async #translate({ abort }: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    const text = textOf(request).slice(0, SCREEN_OCR_MAX_LLM_CHARS)
    return modelAnswer(await this.#deps.llm.translate(text, abort.signal, LLM_TIMEOUT_MS))
  }

  async #summarize({ abort }: ScreenOcrSession, request: OverlayRequest): Promise<ScreenOcrAnswer> {
    const text = textOf(request).slice(0, SCREEN_OCR_MAX_LLM_CHARS)
    const summary = await this.#deps.llm.summarize(text, abort.signal, LLM_TIMEOUT_MS)
    return modelAnswer(withoutBold(summary).replace(MARKUP, ''))
  }

  /** Answers when the reading begins; the page isn't told of its end. */
  #speak(session: ScreenOcrSession, request: OverlayRequest): ScreenOcrAnswer {
    const { tts } = this.#deps
    const text = textOf(request)
    if (session.spoke) tts.stop()
    session.spoke = true
    tts.speak(text).catch((thrown: unknown) => log.warn(`Screen OCR read-aloud failed: ${causeOf(thrown)}`))
    return { ok: true }
  }

  async #open(url: string): Promise<ScreenOcrAnswer> {
    return (await this.#deps.openExternal(url)) ? { ok: true } : { ok: false, error: 'link' }
  }

  async #setLanguage(session: ScreenOcrSession, language: string): Promise<ScreenOcrAnswer> {
    if (language !== 'auto' && !(await this.#port.installedLanguages()).includes(language)) {
      return { ok: false, error: 'invalid' }
    }
    this.#deps.config.setOcrLanguage(language)
    session.result = undefined
    if (this.#port.isOpen(session)) this.#port.recogniseAgain(session)
    return { ok: true }
  }
}

const IMAGE_REQUESTS = ['copy-image', 'save-image', 'save-pdf']
const FAILURE_KINDS: Readonly<Record<string, ScreenOcrErrorKind>> = {
  translate: 'llm',
  summarize: 'llm',
  speak: 'tts',
  'stop-speak': 'tts',
  'open-link': 'link',
  'search-web': 'link',
  'set-language': 'recognition',
  'refine-text': 'recognition',
}

export function kindOfFailure(type: string, thrown: unknown): ScreenOcrErrorKind {
  if (thrown instanceof VyraError && thrown.code === ErrorCode.ScreenOcrInvalidRequest) {
    return IMAGE_REQUESTS.includes(type) ? 'invalid' : 'empty'
  }
  return FAILURE_KINDS[type] ?? 'export'
}

function textOf({ text }: OverlayRequest): string {
  const trimmed = typeof text === 'string' ? text.trim() : ''
  if (!trimmed) throw new VyraError(ErrorCode.ScreenOcrInvalidRequest, 'No text selected')
  return trimmed
}

/** Nothing for the whole picture. */
function areaOf({ shot }: ScreenOcrSession, { rect }: OverlayRequest): Rectangle | undefined {
  if (rect === undefined || rect === null) return undefined
  const area = isRectangle(rect) ? clampRect(rect, shot) : null
  if (!area) throw new VyraError(ErrorCode.ScreenOcrInvalidRequest, 'Selected area is outside the capture')
  return area
}

function isRectangle(value: unknown): value is Rectangle {
  return isRecord(value) && [value.x, value.y, value.width, value.height].every(Number.isFinite)
}

function imageOf({ shot }: ScreenOcrSession, area: Rectangle | undefined): Uint8Array {
  return area ? shot.crop(area) : shot.png
}

function modelAnswer(answer: string): ScreenOcrAnswer {
  const text = answer.trim()
  return text ? { ok: true, text } : { ok: false, error: 'llm' }
}

function cleanPrecisionOutput(raw: string, source: string): string {
  const output = raw.replaceAll('\r\n', '\n').replace(/\n+$/, '')
  if (!isPrecisionOutputWithinBounds(output, source)) {
    throw recognitionFailure('Precision OCR returned an implausibly long result')
  }
  const text = unwrapOcrCodeFence(output, source)
  if (!text.trim()) throw recognitionFailure('Precision OCR returned empty text')
  return text
}

/** Half a character at the cut would make the address impossible to write. */
function queryFrom(text: string): string {
  return text
    .replace(/\s+/g, ' ')
    .slice(0, MAX_QUERY_LENGTH)
    .toWellFormed()
    .replace(/\ufffd$/, '')
}

/** "20260131-090507" in local time. */
function fileStamp(time: Date): string {
  const parts = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes(), time.getSeconds()]
  const [month, day, hours, minutes, seconds] = parts.map((part) => String(part).padStart(2, '0'))
  return `${time.getFullYear()}${month}${day}-${hours}${minutes}${seconds}`
}
