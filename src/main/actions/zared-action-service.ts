import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { ZaredActionHistoryEntry, ZaredActionPlan } from '../../shared/actions/voice-actions.ts'
import { causeOf, ErrorCode, errorFrom } from '../../shared/errors.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLogger } from '../system/logger.ts'
import { askInMessageBox } from '../windows/message-box.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import {
  ACTION_SYSTEM_PROMPT,
  isBlockedCommand,
  matchZaredActionPreset,
  needsConfirmation,
  PRESETS,
  parsePlan,
} from './action-plan.ts'
import { ACTION_STEPS } from './action-steps.ts'

const HISTORY_LIMIT = 50

const log = getLogger('ZaredActionService')

interface ActionEvents {
  'action-executed': [{ plan: ZaredActionPlan; success: true }]
  error: [{ message: string; userText: string }]
}

export interface ActionPorts {
  generate(text: string): Promise<string>
  steps: typeof ACTION_STEPS
  confirm(plan: ZaredActionPlan): Promise<boolean>
}

const realPorts: ActionPorts = {
  generate: async (text) =>
    (await getLlmGateway().generate(text, { systemPrompt: ACTION_SYSTEM_PROMPT, temperature: 0.1 })).text,
  steps: ACTION_STEPS,
  async confirm(plan) {
    const t = getPopupTranslator()
    const kind = plan.action === 'open_file' ? 'open' : 'run'
    const options = {
      type: 'warning' as const,
      title: t('actions.confirm.title'),
      message: t(`actions.confirm.${kind}Message`),
      detail: [plan.target, plan.description].filter(Boolean).join('\n\n'),
      buttons: [t('common.cancel'), t(`actions.confirm.${kind}`)],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    }
    return (await askInMessageBox(options)) === 1
  },
}

/** Turns one spoken command into one action of the operating system. Off until the user switches it on. */
export class ZaredActionService extends EventEmitter<ActionEvents> {
  readonly #ports: ActionPorts
  #enabled = false
  #history: ZaredActionHistoryEntry[] = []

  constructor(ports: ActionPorts = realPorts) {
    super()
    this.#ports = ports
    this.#listenToErrors()
  }

  isEnabled = (): boolean => this.#enabled
  getPresets = () => PRESETS
  getHistory = (): ZaredActionHistoryEntry[] => this.#history.toReversed()

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled
  }

  clearHistory(): void {
    this.#history = []
  }

  dispose(): void {
    this.removeAllListeners()
    this.#listenToErrors()
  }

  /** An "error" event that nobody listens to would throw, and be reported a second time. */
  #listenToErrors(): void {
    this.on('error', () => undefined)
  }

  /** Throws only where a preset fails; a failure on the model's way reaches the window as an event. */
  async execute(userText: string): Promise<void> {
    if (!this.#enabled) return
    const preset = matchZaredActionPreset(userText, PRESETS)
    if (preset) {
      await this.#executePlan({ ...preset.action }, userText)
      return
    }
    let plan: ZaredActionPlan | null
    try {
      plan = parsePlan(await this.#ports.generate(userText))
    } catch (thrown) {
      this.#emitError(causeOf(thrown), userText)
      return
    }
    if (!plan) {
      this.#emitError('Failed to parse action plan from LLM response', userText)
      return
    }
    if (!plan.safe) {
      this.#remember(plan, userText, false)
      this.#announce(plan, userText)
      log.warn('Zared action blocked (unsafe)')
      return
    }
    // The run has reported its own failure.
    await this.#executePlan(plan, userText).catch(() => undefined)
  }

  async #executePlan(plan: ZaredActionPlan, userText: string): Promise<void> {
    if (plan.action === 'system_command' && (!plan.safe || isBlockedCommand(plan.target))) {
      plan.safe = false
      this.#announce(plan, userText)
      log.warn('Zared action blocked')
      return
    }
    this.#announce(plan, userText)
    try {
      const asks = plan.action === 'system_command' || (plan.action === 'open_file' && needsConfirmation(plan.target))
      if (asks && !(await this.#ports.confirm(plan))) {
        this.#remember(plan, userText, false)
        return
      }
      await this.#ports.steps[plan.action](plan.target)
    } catch (thrown) {
      this.#emitError(causeOf(thrown), userText)
      throw errorFrom(thrown, ErrorCode.ZaredActionExecutionFailed)
    }
    this.#remember(plan, userText, true)
    const executed = { plan, success: true as const }
    safeSendToRenderer('zaredAction:actionExecuted', executed)
    this.emit('action-executed', executed)
    log.info(`Zared action executed: ${plan.action}`)
  }

  #remember(plan: ZaredActionPlan, userText: string, executed: boolean): void {
    const entry = { id: randomUUID(), userText, plan, executed, timestamp: Date.now() }
    this.#history = [...this.#history, entry].slice(-HISTORY_LIMIT)
  }

  #announce(plan: ZaredActionPlan, userText: string): void {
    safeSendToRenderer('zaredAction:actionPlanned', { plan, userText })
  }

  #emitError(message: string, userText: string): void {
    safeSendToRenderer('zaredAction:actionError', { message, userText })
    this.emit('error', { message, userText })
  }
}

let service: ZaredActionService | undefined

export function getZaredActionService(): ZaredActionService {
  service ??= new ZaredActionService()
  return service
}
