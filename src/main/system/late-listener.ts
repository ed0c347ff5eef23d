/** Keeps what happens until somebody listens: the first files are read before there is a window to tell anything in. */
export class LateListener<Event> {
  readonly #untold: Event[] = []
  #listener: (event: Event) => unknown = (event) => this.#untold.push(event)

  tell(event: Event): void {
    this.#listener(event)
  }

  listen(listener: (event: Event) => void): void {
    this.#listener = listener
    for (const event of this.#untold.splice(0)) listener(event)
  }
}
