/** Who wants to hear of one kind of event. A listener that fails keeps neither the others nor the teller from going on. */
export class Listeners<Event> {
  readonly #subscriptions = new Set<{ listener: (event: Event) => void }>()
  readonly #onFailure: (thrown: unknown, event: Event) => void

  constructor(onFailure: (thrown: unknown, event: Event) => void) {
    this.#onFailure = onFailure
  }

  /** Answers how to stop listening. */
  add(listener: (event: Event) => void): () => void {
    const subscription = { listener }
    this.#subscriptions.add(subscription)
    return () => {
      this.#subscriptions.delete(subscription)
    }
  }

  tell(event: Event): void {
    for (const { listener } of [...this.#subscriptions]) {
      try {
        listener(event)
      } catch (thrown) {
        this.#onFailure(thrown, event)
      }
    }
  }
}
