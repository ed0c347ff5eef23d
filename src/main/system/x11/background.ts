import { loadForeignFunctions } from '../foreign-functions.ts'

const OPAQUE = 0xff000000

/**
 * X11 fills a window until it is drawn, by default with the desktop's own colour, which is mostly a light one. `colour`
 * is one like "#0a0a0f".
 */
export function fillX11Window(handle: Buffer, colour: string): void {
  const x11 = loadForeignFunctions().load('libX11.so.6')
  const display: unknown = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) return
  const pixel = (OPAQUE | Number.parseInt(colour.slice(1), 16)) >>> 0
  const setBackground = x11.func('int XSetWindowBackground(void *display, unsigned long window, unsigned long pixel)')
  setBackground(display, handle.readUInt32LE(0), pixel)
  x11.func('int XCloseDisplay(void *display)')(display)
}
