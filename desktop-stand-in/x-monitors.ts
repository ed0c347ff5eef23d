import type { Display, Rectangle } from 'electron'
import koffi from 'koffi'
import { makeDisplay } from './state.ts'
import { screenSize, workArea } from './x-display.ts'

function loadLibrary() {
  try {
    return koffi.load('libXrandr.so.2')
  } catch {
    return undefined
  }
}
const library = loadLibrary()
const monitorInfo = koffi.struct('XRRMonitorInfo', {
  name: 'unsigned long',
  isPrimary: 'int',
  isAutomatic: 'int',
  outputCount: 'int',
  x: 'int',
  y: 'int',
  width: 'int',
  height: 'int',
  widthMm: 'int',
  heightMm: 'int',
  outputs: 'void *',
})
const getMonitors = library?.func(
  'void *XRRGetMonitors(void *display, unsigned long window, int areActive, _Out_ int *count)',
)
const freeMonitors = library?.func('void XRRFreeMonitors(void *monitors)')
const x11 = koffi.load('libX11.so.6')
const display = x11.func('void *XOpenDisplay(const char *name)')(null)
const root = x11.func('unsigned long XDefaultRootWindow(void *display)')(display)

function overlap(one: Rectangle, other: Rectangle): Rectangle {
  const x = Math.max(one.x, other.x)
  const y = Math.max(one.y, other.y)
  const width = Math.min(one.x + one.width, other.x + other.width) - x
  const height = Math.min(one.y + one.height, other.y + other.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : one
}

/** The monitors that together make up the X display, the primary one first. */
export function findMonitors(): Display[] {
  const count = [0]
  const list = getMonitors?.(display, root, 1, count)
  const monitors = list ? koffi.decode(list, koffi.array(monitorInfo, count[0] ?? 0)) : []
  if (list) freeMonitors?.(list)
  const usable = workArea()
  const found = [...monitors]
    .sort((one, other) => other.isPrimary - one.isPrimary)
    .map(({ name, x, y, width, height }) => {
      const bounds = { x, y, width, height }
      return makeDisplay(bounds, { id: Number(name), workArea: overlap(bounds, usable) })
    })
  return found.length > 0 ? found : [makeDisplay({ x: 0, y: 0, ...screenSize() }, { workArea: usable })]
}
