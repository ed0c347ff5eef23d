import { EventEmitter } from 'node:events'
import koffi from 'koffi'
import { hasNews } from './x-news.ts'

/** What the display tells of its own accord: one connection and one waiting thread for all who listen. */
const library = koffi.load('libX11.so.6')
const selectInput = library.func('int XSelectInput(void *display, unsigned long window, long events)')
const pending = library.func('int XPending(void *display)')
const nextEvent = library.func('int XNextEvent(void *display, void *event)')

// Not the one for questions, because its events are nobody else's.
export const display = library.func('void *XOpenDisplay(const char *name)')(null)
export const root = library.func('unsigned long XDefaultRootWindow(void *display)')(display)

const KEY_PRESS = 2
const PROPERTY_NOTIFY = 28
const PROPERTY_CHANGE = 1 << 22
const EVENT_SIZE = 192
const STATE_OFFSET = 80
const KEYCODE_OFFSET = 84
const PATIENCE_MS = 60_000

interface DisplayEvents {
  key: [keycode: number, modifiers: number]
  /** Window managers note there which window is active. */
  'root-changed': []
}
export const displayEvents = new EventEmitter<DisplayEvents>()

function hear(): void {
  const event = Buffer.alloc(EVENT_SIZE)
  let hasRootChanged = false
  while (pending(display) > 0) {
    nextEvent(display, event)
    const type = event.readInt32LE(0)
    if (type === PROPERTY_NOTIFY) hasRootChanged = true
    if (type !== KEY_PRESS) continue
    displayEvents.emit('key', event.readUInt32LE(KEYCODE_OFFSET), event.readUInt32LE(STATE_OFFSET))
  }
  if (hasRootChanged) displayEvents.emit('root-changed')
}

/** After each question on this connection: what came along with the answer is no news any more. */
export const hearSoon = () => void setImmediate(hear)

async function listen(): Promise<void> {
  selectInput(display, root, PROPERTY_CHANGE)
  hear()
  for (;;) {
    await hasNews(display, PATIENCE_MS)
    // On its own, so that a listener that fails doesn't end this.
    hearSoon()
    await new Promise(setImmediate)
  }
}
void listen()
