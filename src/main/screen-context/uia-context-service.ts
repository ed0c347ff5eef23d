import { causeOf } from '../../shared/errors.ts'
import { emptyFocusSnapshot, type FocusSnapshot, type FocusTextSource } from '../../shared/typing/focus-snapshot.ts'
import type { ScreenRectangle } from '../../shared/typing/typed-context.ts'
import { engineFetch } from '../speech-engine/engine-key.ts'
import { getLocalSTTService } from '../speech-engine/local-stt-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { desktopScale } from '../windows/screen-geometry.ts'
import { PasswordFields } from './password-fields.ts'

const log = getLogger('UiaContextService')

const REQUEST_TIMEOUT_MS = 1500
/** Short at first: the engine has mostly just not opened its port yet. */
const BACKOFF_MS = [300, 600, 1200, 2500]
const MISSING_BRIDGE_BACKOFF_MS = 300_000
/** As web editors write a blank at a line's end or before another one. */
const WEB_BLANK = /\u00a0(?=\s|$)/gm

/** Reads the text field that has the focus, through the speech engine's accessibility bridge. */
export class UiaContextService {
  readonly #engineAddress: () => Promise<string>
  readonly #passwords = new PasswordFields()
  #backoffUntil = 0
  #failureStreak = 0
  #lastReason = ''
  #inFlight: Promise<FocusSnapshot> | null = null
  #lastSnapshot: FocusSnapshot | null = null
  #lastSuccessAt = 0

  constructor(engineAddress: () => Promise<string> = () => getLocalSTTService().ensureSidecar()) {
    this.#engineAddress = engineAddress
  }

  get lastSnapshot(): FocusSnapshot | null {
    return this.#lastSnapshot
  }

  get lastSuccessAt(): number {
    return this.#lastSuccessAt
  }

  /** Empty after a success. */
  get lastReason(): string {
    return this.#lastReason
  }

  isAvailable(now = steadyNow()): boolean {
    return now >= this.#backoffUntil
  }

  /** Never fails: without a reading, the snapshot is empty and says why. */
  async getSnapshot(now = steadyNow()): Promise<FocusSnapshot> {
    if (!this.isAvailable(now)) return emptyFocusSnapshot(this.#lastReason || 'backoff', now)
    this.#inFlight ??= this.#request(now).finally(() => {
      this.#inFlight = null
    })
    return this.#inFlight
  }

  /** One step of a change to that field; null when nobody could take it. */
  async editField(step: Record<string, string>): Promise<unknown> {
    try {
      const response = await engineFetch(`${await this.#engineAddress()}/uia/edit`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(step),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      })
      return response.ok ? asRecord(await response.json()).answer : null
    } catch {
      return null
    }
  }

  reset(): void {
    this.#backoffUntil = 0
    this.#failureStreak = 0
    this.#lastReason = ''
  }

  async #request(now: number): Promise<FocusSnapshot> {
    let address: string
    try {
      address = await this.#engineAddress()
    } catch (thrown) {
      return this.#fail(`sidecar-unavailable:${causeOf(thrown)}`, now)
    }
    let answer: Record<string, unknown>
    try {
      const response = await engineFetch(`${address}/uia/focus`, {
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      })
      if (!response.ok) return this.#fail(`http-${response.status}`, now)
      answer = asRecord(await response.json())
    } catch (thrown) {
      return this.#fail(`request-failed:${causeOf(thrown)}`, now)
    }
    if (answer.available !== true) return this.#fail(text(answer.reason) || 'unavailable', now)
    const snapshot = this.#passwords.hide(readSnapshot(answer, now))
    this.#lastSnapshot = snapshot
    this.#lastSuccessAt = now
    this.reset()
    return snapshot
  }

  #fail(reason: string, now: number): FocusSnapshot {
    const hasNoBridge = reason === 'uiautomation-missing' || reason.startsWith('bridge-import')
    const step = BACKOFF_MS[Math.min(this.#failureStreak, BACKOFF_MS.length - 1)] ?? 0
    const wait = hasNoBridge ? MISSING_BRIDGE_BACKOFF_MS : step
    this.#lastReason = reason
    this.#failureStreak += 1
    this.#backoffUntil = now + wait
    log.warn(`UIA 스냅샷 사용 불가 (${reason}) — ${wait}ms 백오프 (연속 ${this.#failureStreak}회)`)
    return emptyFocusSnapshot(reason, now)
  }
}

function readSnapshot(answer: Record<string, unknown>, now: number): FocusSnapshot {
  const isPassword = answer.isPassword === true
  const toldAt = number(answer.capturedAt)
  const { controlType, controlName, controlId, className } = answer
  const scale = answer.arePlacesEnlarged === false ? desktopScale() : 1
  return {
    available: true,
    isPassword,
    isEditable: answer.isEditable === true,
    isComposing: answer.isComposing === true,
    hasSelection: answer.hasSelection === true,
    ...(typeof controlType === 'string' && { controlType }),
    ...(typeof controlName === 'string' && { controlName }),
    ...(typeof controlId === 'string' && { controlId }),
    ...(typeof className === 'string' && { className }),
    textSource: isPassword ? 'none' : textSource(answer.textSource),
    text: isPassword ? '' : text(answer.text).replace(WEB_BLANK, ' '),
    selectedText: isPassword ? '' : text(answer.selectedText).replace(WEB_BLANK, ' '),
    caretOffset: isPassword ? null : number(answer.caretOffset),
    caretRect: rectangle(answer.caretRect, scale),
    elementRect: rectangle(answer.elementRect, scale),
    windowTitle: typeof answer.windowTitle === 'string' ? answer.windowTitle : null,
    appName: null,
    processId: number(answer.processId),
    // The engine tells the time of day, which may be set meanwhile.
    capturedAt: toldAt === null ? now : steadyNow() - Math.max(0, Date.now() - toldAt),
  }
}

function textSource(value: unknown): FocusTextSource {
  return value === 'value' || value === 'text' || value === 'legacy' ? value : 'none'
}

function rectangle(value: unknown, scale: number): ScreenRectangle | null {
  const { x, y, width, height } = asRecord(value)
  return typeof x === 'number' && typeof y === 'number' && typeof width === 'number' && typeof height === 'number'
    ? { x: x * scale, y: y * scale, width: width * scale, height: height * scale }
    : null
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function number(value: unknown): number | null {
  return typeof value === 'number' ? value : null
}

function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}

let service: UiaContextService | undefined

export function getUiaContextService(): UiaContextService {
  service ??= new UiaContextService()
  return service
}
