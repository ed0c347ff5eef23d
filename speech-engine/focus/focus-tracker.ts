import { setTimeout as delay } from 'node:timers/promises'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'

/** Numbers of the accessibility interface. */
export const STATE = {
  active: 1,
  defunct: 6,
  editable: 7,
  focused: 12,
  multiLine: 17,
  transient: 28,
  managesDescendants: 31,
} as const
const NO_RULE = [[], 1] as const

/** Deep enough for a page in a browser's window, and an end for windows that list themselves. */
const MOST_SEARCHED = 3_000

/** Elements of one program that got the focus. */
const MOST_REMEMBERED = 4

/** A program that hangs must not hide the others. */
const PROGRAM_PATIENCE_MS = 300

/** Null for a refusal, and undefined when no answer came. */
export async function soon<Answer>(question: Promise<Answer>): Promise<Answer | null | undefined> {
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
  /** The newest first. */
  #last: readonly Accessible[] = []

  constructor(bus: AccessibilityBus) {
    this.#bus = bus
  }

  async start(): Promise<void> {
    await this.#bus.listen('object:state-changed:focused', (element, isOn) => {
      if (isOn) this.#note(element)
    })
  }

  async find(): Promise<Focus | null> {
    const [last, ...earlier] = this.#last
    const known = last ? await soon(this.#check(last)) : null
    const isEditor = known && has(known.states, STATE.editable)
    const editor = isEditor || known === undefined ? null : await this.#editorAmong(earlier)
    const focus = editor ?? known ?? (await this.#search())
    if (!focus && known === undefined) throw new Error('The program with the focus hangs')
    return focus
  }

  #note(element: Accessible): void {
    const [program, path] = element
    const others = this.#last.filter((other) => other[0] === program && other[1] !== path)
    this.#last = [element, ...others].slice(0, MOST_REMEMBERED)
  }

  /** Some windows tell last that they have the focus themselves. */
  async #editorAmong(elements: readonly Accessible[]): Promise<Focus | null> {
    const found = await Promise.all(elements.map((element) => soon(this.#check(element))))
    return found.find((focus) => focus && has(focus.states, STATE.editable)) ?? null
  }

  /** An element keeps its focus within a window that has lost its own. */
  async #check(element: Accessible): Promise<Focus | null> {
    const [states, role, window] = await Promise.all([
      statesOf(this.#bus, element),
      roleOf(this.#bus, element),
      this.#activeWindow(element[0]),
    ])
    if (!window || !has(states, STATE.focused) || has(states, STATE.defunct)) return null
    // The chosen line of a list says so even while the focus is elsewhere.
    if (has(states, STATE.transient) && !(await this.#isInFocus(element))) return null
    return { element, states, role, window }
  }

  async #isInFocus(line: Accessible): Promise<boolean> {
    const list = (await this.#bus.property(line, 'Accessible.Parent')) as Accessible
    return has(await statesOf(this.#bus, list), STATE.focused)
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
      this.#note(element)
      return this.#check(element)
    }
    return null
  }

  async #focusedIn(window: Accessible): Promise<Accessible | null> {
    // Chromium describes its pages only after somebody has asked for this.
    await this.#bus.call(window, 'Accessible.GetAttributes').catch(() => {})
    try {
      // Its program would search a spreadsheet cell by cell, billions of them.
      const [endless] = await this.#matches(window, STATE.managesDescendants, 1)
      if (!endless) return (await this.#matches(window, STATE.focused)).at(-1) ?? null
    } catch {
      // It can't search by itself.
    }
    return this.#walk(window)
  }

  /** All of them without a limit. */
  async #matches(window: Accessible, state: number, limit = 0): Promise<Accessible[]> {
    const rule = [[1 << state, 0], 1, {}, 1, ...NO_RULE, ...NO_RULE, false]
    const [found] = await this.#bus.call(window, 'Collection.GetMatches', '(aiia{ss}iaiiasib)uib', rule, 1, limit, true)
    return found as Accessible[]
  }

  /** For windows that can't search by themselves, or shouldn't. */
  async #walk(window: Accessible): Promise<Accessible | null> {
    let level = [window]
    let focused: Accessible | undefined
    for (let seen = 0; level.length > 0 && seen < MOST_SEARCHED; seen += level.length) {
      const states = await Promise.all(level.map((element) => statesOf(this.#bus, element).catch(() => [])))
      const withFocus = level.filter((_, index) => has(states[index] ?? [], STATE.focused))
      // Parts that hand their focus on to an editor say that they have it as well.
      const editor = withFocus.find((element) => has(states[level.indexOf(element)] ?? [], STATE.editable))
      if (editor) return editor
      focused ??= withFocus[0]
      const parts = level.map((element, index) => this.#partsOf(element, states[index] ?? []).catch(() => []))
      level = (await Promise.all(parts)).flat()
    }
    return focused ?? null
  }

  /** None of a spreadsheet, which would make its cells for this. A text document makes only what it shows. */
  async #partsOf(element: Accessible, states: readonly number[]): Promise<Accessible[]> {
    const isEndless =
      has(states, STATE.managesDescendants) &&
      Number(await this.#bus.property(element, 'Accessible.ChildCount')) > MOST_SEARCHED
    return isEndless ? [] : childrenOf(this.#bus, element)
  }
}
