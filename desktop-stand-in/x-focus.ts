import koffi from 'koffi'
import { focusedWindow } from './x-display.ts'

/** Tells which window has the keyboard, and asks the display only when something changed there. */
const library = koffi.load('libX11.so.6')
const selectInput = library.func('int XSelectInput(void *display, unsigned long window, long events)')
const pending = library.func('int XPending(void *display)')
const nextEvent = library.func('int XNextEvent(void *display, _Out_ uint8_t *event)')

const PROPERTY_CHANGE = 1 << 22
const EVENT_SIZE = 192
/** For desktops without a window manager, which would note the active window on the root. */
const DOUBT_MS = 1000

const display = library.func('void *XOpenDisplay(const char *name)')(null)
const root = library.func('unsigned long XDefaultRootWindow(void *display)')(display)
selectInput(display, root, PROPERTY_CHANGE)

const event = Buffer.alloc(EVENT_SIZE)
let focused = focusedWindow()
let askedAt = performance.now()

export function followFocus(): number {
  const hasNews = pending(display) > 0
  while (pending(display) > 0) nextEvent(display, event)
  if (hasNews || performance.now() - askedAt >= DOUBT_MS) {
    focused = focusedWindow()
    askedAt = performance.now()
  }
  return focused
}
