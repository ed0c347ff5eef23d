import { setTimeout as delay } from 'node:timers/promises'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'

/** Numbers of the accessibility interface. */
export const STATE = { active: 1, defunct: 6, editable: 7, focused: 12 } as const
const NO_RULE = [[], 1] as const

/** Deep enough for a page in a browser's window, and an end for windows that list themselves. */
const MOST_SEARCHED = 3_000

/** A program that hangs must not hide the others. */
const PROGRAM_PATIENCE_MS = 300

/** Null for a refusal, and undefined when no answer came. */
async function soon<Answer>(question: Promise<Answer>): Promise<Answer | null | undefined> {
  const answered = new AbortController()
  const late = delay(PROGRAM_PATIENCE_MS, undefined, { signal: answered.signal })
  try {
    return await Promise.race([question, late])
  } catch {
    return null
  } finally {
    late.catch(() => {})
    answered.abort()
  }
}

export function has(states: readonly number[], state: number): boolean {
  return ((states[state >> 5] ?? 0) & (1 << (state & 31))) !== 0
}

async function statesOf(bus: AccessibilityBus, element: Accessible): Promise<number[]> {
  const [states] = await bus.call(element, 'Accessible.GetState')
  return states as number[]
}

export async function childrenOf(bus: AccessibilityBus, element: Accessible): Promise<Accessible[]> {
  const [children] = await bus.call(element, 'Accessible.GetChildren')
  return children as Accessible[]
}

export async function roleOf(bus: AccessibilityBus, element: Accessible): Promise<string> {
  const [role] = await bus.call(element, 'Accessible.GetRoleName').catch(() => [''])
  return String(role)
}

export interface Focus {
  element: Accessible
  states: number[]
  role: string
  /** The window that it is in. */
  window: Accessible
}

/** Knows the element with the keyboard focus: from its program's events, and by a search where none came. */
export class FocusTracker {
  readonly #bus: AccessibilityBus
  #last: Accessible | null = null

  constructor(bus: AccessibilityBus) {
    this.#bus = bus
  }

  async start(): Promise<void> {
    await this.#bus.listen('object:state-changed:focused', (element, isOn) => {
      if (isOn) this.#last = element
    })
  }

  async find(): Promise<Focus | null> {
    const last = this.#last
    const known = last && (await soon(this.#check(last)))
    const focus = known ?? (await this.#search())
    if (!focus && known === undefined) throw new Error('The program with the focus hangs')
    return focus
  }

  /** An element keeps its focus within a window that has lost its own. */
  async #check(element: Accessible): Promise<Focus | null> {
    const [states, role, window] = await Promise.all([
      statesOf(this.#bus, element),
      roleOf(this.#bus, element),
      this.#activeWindow(element[0]),
    ])
    if (!window || !has(states, STATE.focused) || has(states, STATE.defunct)) return null
    return { element, states, role, window }
  }

  async #activeWindow(program: string): Promise<Accessible | null> {
    const windows = await childrenOf(this.#bus, [program, '/org/a11y/atspi/accessible/root'])
    const states = await Promise.all(windows.map((window) => statesOf(this.#bus, window).catch(() => [])))
    return windows.find((_, index) => has(states[index] ?? [], STATE.active)) ?? null
  }

  async #search(): Promise<Focus | null> {
    const programs = await childrenOf(this.#bus, ['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root'])
    const windows = await Promise.all(programs.map(([program]) => soon(this.#activeWindow(program))))
    for (const window of windows) {
      const element = window && (await this.#focusedIn(window).catch(() => null))
      if (!element) continue
      this.#last = element
      return this.#check(element)
    }
    return null
  }

  async #focusedIn(window: Accessible): Promise<Accessible | null> {
    // Chromium describes its pages only after somebody has asked for this.
    await this.#bus.call(window, 'Accessible.GetAttributes').catch(() => {})
    const rule = [[1 << STATE.focused, 0], 1, {}, 1, ...NO_RULE, ...NO_RULE, false]
    try {
      const [found] = await this.#bus.call(window, 'Collection.GetMatches', '(aiia{ss}iaiiasib)uib', rule, 1, 0, true)
      return (found as Accessible[]).at(-1) ?? null
    } catch {
      return this.#walk(window)
    }
  }

  /** For toolkits that can't search by themselves. */
  async #walk(window: Accessible): Promise<Accessible | null> {
    let level = [window]
    for (let seen = 0; level.length > 0 && seen < MOST_SEARCHED; seen += level.length) {
      const states = await Promise.all(level.map((element) => statesOf(this.#bus, element).catch(() => [])))
      const found = level.find((_, index) => has(states[index] ?? [], STATE.focused))
      if (found) return found
      level = (await Promise.all(level.map((element) => childrenOf(this.#bus, element).catch(() => [])))).flat()
    }
    return null
  }
}
