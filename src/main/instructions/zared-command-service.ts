import { randomUUID } from 'node:crypto'
import {
  buildDefaultRules,
  findRuleMatch,
  migrateLegacyDefaultRules,
  type ZaredCommandKeyword,
  type ZaredCommandRule,
} from '../../shared/dictation/zared-command-policy.ts'
import { causeOf } from '../../shared/errors.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('zared-command')

interface ZaredCommandMatch {
  matched: boolean
  ruleId: string | null
  instructionId: string | null
  /** Without a match the text as it was. */
  cleanedText: string
  matchedKeyword: string | null
}

interface ZaredCommandStore {
  loadRules(): unknown
  saveRules(rules: ZaredCommandRule[]): void
  loadEnabled(): unknown
  saveEnabled(enabled: boolean): void
}

const configZaredCommandStore: ZaredCommandStore = {
  loadRules: () => configGet('zaredCommandRules'),
  saveRules: (rules) => configSet('zaredCommandRules', rules),
  loadEnabled: () => configGet('zaredCommandsEnabled'),
  saveEnabled: (enabled) => configSet('zaredCommandsEnabled', enabled),
}

/** Finds the instruction that the user asks for at the beginning or end of a dictation. */
export class ZaredCommandService {
  readonly #store: ZaredCommandStore
  #rules: ZaredCommandRule[] = []
  #enabled = false
  #initialized = false

  constructor(store: ZaredCommandStore = configZaredCommandStore) {
    this.#store = store
  }

  initialize(): void {
    if (this.#initialized) return
    this.#initialized = true
    const stored = attempt(() => this.#store.loadRules())
    const { rules, migrated } = migrateLegacyDefaultRules(Array.isArray(stored) ? stored : [])
    this.#rules = rules
    if (migrated > 0) {
      this.#saveRules()
      log.info(`Migrated ${migrated} legacy default voice command rule(s) to imperative keywords`)
    }
    this.#enabled = attempt(() => this.#store.loadEnabled()) === true
    log.info(`ZaredCommandService initialized (${rules.length} rules, enabled=${this.#enabled})`)
  }

  initDefaultKeywords(): void {
    if (this.#rules.length > 0) {
      log.debug('Default keywords already initialized, skipping')
      return
    }
    this.#rules = buildDefaultRules(randomUUID)
    this.#saveRules()
    log.info(`Default voice command keywords initialized (${this.#rules.length} rules)`)
  }

  /** Looks whatever `isEnabled` says: the command hotkey works with voice commands off. */
  match(text: string): ZaredCommandMatch {
    const found = findRuleMatch(text, this.#rules)
    if (!found) return { matched: false, ruleId: null, instructionId: null, cleanedText: text, matchedKeyword: null }
    const { rule, keyword, cleanedText } = found
    log.info(`Zared command matched: rule=${rule.id} instruction=${rule.instructionId}`)
    return { matched: true, ruleId: rule.id, instructionId: rule.instructionId, cleanedText, matchedKeyword: keyword }
  }

  getAllRules(): ZaredCommandRule[] {
    return [...this.#rules].sort((one, other) => one.priority - other.priority)
  }

  setKeywordsForInstruction(instructionId: string, keywords: ZaredCommandKeyword[]): void {
    const known = this.#rules.find((rule) => rule.instructionId === instructionId)
    const rule = known ?? {
      id: randomUUID(),
      instructionId,
      enabled: true,
      priority: Math.max(-1, ...this.#rules.map(({ priority }) => priority)) + 1,
    }
    const changed = { ...rule, keywords }
    this.#rules = known ? this.#rules.map((other) => (other === known ? changed : other)) : [...this.#rules, changed]
    this.#saveRules()
    log.info(`Keywords set for instruction ${instructionId} (${keywords.length} keywords)`)
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled
    try {
      this.#store.saveEnabled(enabled)
    } catch (thrown) {
      log.warn(`Failed to save voice command enabled state: ${causeOf(thrown)}`)
    }
    log.info(`Zared commands ${enabled ? 'enabled' : 'disabled'}`)
  }

  isEnabled(): boolean {
    return this.#enabled
  }

  #saveRules(): void {
    try {
      this.#store.saveRules(this.#rules)
    } catch (thrown) {
      log.warn(`Failed to save voice command rules: ${causeOf(thrown)}`)
    }
  }
}

let service: ZaredCommandService | undefined

export function getZaredCommandService(): ZaredCommandService {
  service ??= new ZaredCommandService()
  return service
}

function attempt(read: () => unknown): unknown {
  try {
    return read()
  } catch {
    return undefined
  }
}
