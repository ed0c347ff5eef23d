import type { Rectangle } from 'electron'
import koffi from 'koffi'
import type { Pixels } from './pixels.ts'
import { screenSize } from './x-display.ts'

const library = koffi.load('libX11.so.6')
koffi.struct('XImage', {
  width: 'int',
  height: 'int',
  xOffset: 'int',
  format: 'int',
  data: 'void *',
  byteOrder: 'int',
  bitmapUnit: 'int',
  bitmapBitOrder: 'int',
  bitmapPad: 'int',
  depth: 'int',
  bytesPerLine: 'int',
  bitsPerPixel: 'int',
})
const getImage = library.func(
  'void *XGetImage(void *display, unsigned long drawable, int x, int y, unsigned int width, unsigned int height, unsigned long planes, int format)',
)
const free = library.func('int XFree(void *data)')
const display = library.func('void *XOpenDisplay(const char *name)')(null)
const root = library.func('unsigned long XDefaultRootWindow(void *display)')(display)

const ALL_PLANES = 0xffffffff
const BY_PIXEL = 2

/** What an area of the display shows right now; nothing where the area lies outside, or colours are packed otherwise. */
export function captureArea({ x, y, width, height }: Rectangle): Pixels | undefined {
  const whole = screenSize()
  if (x < 0 || y < 0 || width < 1 || height < 1 || x + width > whole.width || y + height > whole.height)
    return undefined
  const pointer = getImage(display, root, x, y, width, height, ALL_PLANES, BY_PIXEL)
  if (!pointer) return undefined
  const image = koffi.decode(pointer, 'XImage')
  let data: Buffer | undefined
  if (image.bitsPerPixel === 32 && image.bytesPerLine === width * 4) {
    data = Buffer.from(new Uint8Array(koffi.view(image.data, width * height * 4)))
    const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height)
    for (let at = 0; at < pixels.length; at++) pixels[at] = (pixels[at] as number) | 0xff000000
  }
  free(image.data)
  free(pointer)
  return data && { width, height, data }
}
