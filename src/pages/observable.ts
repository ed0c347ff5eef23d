import { useSyncExternalStore } from 'react'

/** What views watch. Each change makes a new snapshot, so that views tell a change by its identity. */
export class Observable<State extends object> {
  #state: State
  readonly #listeners = new Set<() => void>()

  constructor(initial: State) {
    this.#state = initial
  }

  readonly getState = (): State => this.#state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  protected publish(change: Partial<State>): void {
    this.#state = { ...this.#state, ...change }
    for (const listener of [...this.#listeners]) listener()
  }
}

export function useSnapshot<State extends object>(model: Observable<State>): State {
  return useSyncExternalStore(model.subscribe, model.getState)
}
