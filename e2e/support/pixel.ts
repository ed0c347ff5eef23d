import { loadForeignFunctions } from '../../src/main/system/foreign-functions.ts'

const [ALL_PLANES, WHOLE_PIXELS] = [0xffffffff, 2]

/** Reads the colour at a place of the display, in less than a millisecond. */
export function openPixel(display: string, x: number, y: number) {
  const x11 = loadForeignFunctions().load('libX11.so.6')
  const connection: unknown = x11.func('void *XOpenDisplay(const char *name)')(display)
  const root = x11.func('unsigned long XDefaultRootWindow(void *display)')(connection)
  const read = x11.func(
    'void *XGetImage(void *display, unsigned long window, int x, int y, unsigned int width, unsigned int height, unsigned long planes, int format)',
  )
  const pixelOf = x11.func('unsigned long XGetPixel(void *image, int x, int y)')
  const free = x11.func('int XDestroyImage(void *image)')
  return {
    colour(): string {
      const image = read(connection, root, x, y, 1, 1, ALL_PLANES, WHOLE_PIXELS)
      const colour = Number(pixelOf(image, 0, 0)) & 0xffffff
      free(image)
      return `#${colour.toString(16).padStart(6, '0')}`
    },
    close: () => void x11.func('int XCloseDisplay(void *display)')(connection),
  }
}
