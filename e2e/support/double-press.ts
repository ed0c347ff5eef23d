import { createRequire } from 'node:module'

/**
 * Presses a key twice in one message to the display: between two messages a busy machine may let more
 * time pass than a double press has.
 */
export function pressTwice(display: string, key: number): void {
  const foreign = createRequire(import.meta.url)('koffi') as typeof import('koffi')
  const x11 = foreign.load('libX11.so.6')
  const connection = x11.func('void *XOpenDisplay(const char *name)')(display)
  const send = foreign
    .load('libXtst.so.6')
    .func('int XTestFakeKeyEvent(void *display, unsigned int key, int down, unsigned long delay)')
  for (const down of [1, 0, 1, 0]) send(connection, key, down, 0)
  x11.func('int XCloseDisplay(void *display)')(connection)
}
