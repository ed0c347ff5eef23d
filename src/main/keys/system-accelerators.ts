import { globalShortcut } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import type { KeyBinding } from '../../shared/keys/binding.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import {
  type ActionBinding,
  acceleratorsToReserve,
  bindingToAccelerator,
  suggestionCaptureAccelerators,
} from './accelerators.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'

const log = getLogger('KeyBindingService')

/** The hook reports a captured key first; after this time it has, unless the machine is busy, or it never will. */
const FALLBACK_DELAY_MS = 25
const RECENT_PRESS_MS = 250

interface AcceleratorPorts {
  /** Whether the hook has delivered a press of this binding and no release yet. */
  isHeld(binding: KeyBinding): boolean
  onMissedPress(event: KeyBindingTriggerEvent): void
}

/**
 * What the system itself is told of the shortcuts: combinations to keep from other applications, on
 * macOS always, elsewhere while a suggestion is on the screen. The actions come through the hook all
 * the same. Only what was registered here is ever unregistered.
 */
export class SystemAccelerators {
  readonly #ports: AcceleratorPorts
  #bindings: readonly ActionBinding[] = []
  #captureWanted = false
  readonly #reserved = new Set<string>()
  readonly #captured = new Set<string>()
  readonly #lastPressedAt = new Map<string, number>()
  readonly #fallbackTimers = new Set<NodeJS.Timeout>()

  constructor(ports: AcceleratorPorts) {
    this.#ports = ports
  }

  /** Registers anew for these bindings; none unregister everything. */
  sync(bindings: readonly ActionBinding[]): void {
    this.#endCapture()
    for (const accelerator of this.#reserved) {
      unregister(accelerator, (cause) => `Failed to release accelerator "${accelerator}": ${cause}`)
    }
    this.#reserved.clear()
    this.#bindings = bindings
    if (bindings.length === 0) return

    const flags = { suggestionEnabled: configGet('suggestionEnabled') }
    for (const accelerator of acceleratorsToReserve(bindings, { platform: process.platform, flags })) {
      try {
        if (globalShortcut.register(accelerator, () => {})) this.#reserved.add(accelerator)
        else log.warn(`Accelerator "${accelerator}" is refused by the system`)
      } catch (thrown) {
        log.warn(`Failed to reserve accelerator "${accelerator}": ${causeOf(thrown)}`)
      }
    }
    this.#beginCapture()
  }

  setCaptureWanted(wanted: boolean): void {
    if (wanted === this.#captureWanted) return
    this.#captureWanted = wanted
    this.#endCapture()
    this.#beginCapture()
  }

  notePressed(actionId: string): void {
    this.#lastPressedAt.set(actionId, steadyNow())
  }

  #beginCapture(): void {
    if (!this.#captureWanted || this.#bindings.length === 0 || !configGet('suggestionEnabled')) return
    for (const accelerator of suggestionCaptureAccelerators(this.#bindings, process.platform, this.#reserved)) {
      try {
        if (globalShortcut.register(accelerator, () => this.#checkDelivery(accelerator))) {
          this.#captured.add(accelerator)
        } else {
          log.debug(`제안 단축키를 잡지 못함 (다른 곳에서 사용 중): ${accelerator}`)
        }
      } catch (thrown) {
        log.warn(`제안 단축키 등록 실패 "${accelerator}": ${causeOf(thrown)}`)
      }
    }
  }

  #endCapture(): void {
    for (const timer of this.#fallbackTimers) clearTimeout(timer)
    this.#fallbackTimers.clear()
    for (const accelerator of this.#captured) {
      unregister(accelerator, (cause) => `제안 단축키 해제 실패 "${accelerator}": ${cause}`)
    }
    this.#captured.clear()
  }

  /** The system took the key; makes up for the press if the hook didn't deliver it. */
  #checkDelivery(accelerator: string): void {
    const timer = setTimeout(() => {
      this.#fallbackTimers.delete(timer)
      const now = steadyNow()
      for (const { actionId, binding } of this.#bindings) {
        if (bindingToAccelerator(binding, process.platform) !== accelerator) continue
        // Some systems report the key again and again while it is held.
        if (this.#ports.isHeld(binding)) continue
        if (now - (this.#lastPressedAt.get(actionId) ?? 0) <= RECENT_PRESS_MS) continue
        log.info(`제안 단축키 OS 캡처 폴백 발동: ${actionId} (${accelerator})`)
        this.#ports.onMissedPress({
          actionId,
          type: 'pressed',
          isDoublePress: false,
          holdMode: false,
          timestamp: now,
          durationMs: 0,
          binding: { ...binding },
        })
      }
    }, FALLBACK_DELAY_MS).unref()
    this.#fallbackTimers.add(timer)
  }
}

function unregister(accelerator: string, failure: (cause: string) => string): void {
  try {
    globalShortcut.unregister(accelerator)
  } catch (thrown) {
    log.warn(failure(causeOf(thrown)))
  }
}
