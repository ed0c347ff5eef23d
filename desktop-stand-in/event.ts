import type { EventEmitter } from 'node:events'

export class ShellEvent {
  defaultPrevented = false

  preventDefault(): void {
    this.defaultPrevented = true
  }
}

/** Emits a notice that listeners may hold; answers whether one did. */
export function isHeld(emitter: EventEmitter, name: string, ...values: unknown[]): boolean {
  const event = new ShellEvent()
  emitter.emit(name, event, ...values)
  return event.defaultPrevented
}
