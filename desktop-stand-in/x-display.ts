import type { Point, Rectangle, Size } from 'electron'
import koffi from 'koffi'

/**
 * The few calls of the X library that Chromium's own protocol has no word for: windows without a
 * frame, popups that never take the keyboard, and the pointer's place.
 */
const library = koffi.load('libX11.so.6')
const extensions = koffi.load('libXext.so.6')

const openDisplay = library.func('void *XOpenDisplay(const char *name)')
const setErrorHandler = library.func('void *XSetErrorHandler(void *handler)')
const sync = library.func('int XSync(void *display, int discard)')
const internAtom = library.func('unsigned long XInternAtom(void *display, const char *name, int onlyIfExists)')
const rootWindow = library.func('unsigned long XDefaultRootWindow(void *display)')
const free = library.func('int XFree(void *data)')
const queryTree = library.func(
  'int XQueryTree(void *display, unsigned long window, _Out_ unsigned long *root, _Out_ unsigned long *parent, _Out_ void **children, _Out_ unsigned int *count)',
)
const getProperty = library.func(
  'int XGetWindowProperty(void *display, unsigned long window, unsigned long property, long offset, long length, int isDeleting, unsigned long type, _Out_ unsigned long *actualType, _Out_ int *format, _Out_ unsigned long *count, _Out_ unsigned long *after, _Out_ void **data)',
)
const changeProperty = library.func(
  'int XChangeProperty(void *display, unsigned long window, unsigned long property, unsigned long type, int format, int mode, const void *data, int count)',
)
const deleteProperty = library.func('int XDeleteProperty(void *display, unsigned long window, unsigned long property)')
koffi.struct('XSetWindowAttributes', {
  backgroundPixmap: 'unsigned long',
  backgroundPixel: 'unsigned long',
  borderPixmap: 'unsigned long',
  borderPixel: 'unsigned long',
  bitGravity: 'int',
  windowGravity: 'int',
  backingStore: 'int',
  backingPlanes: 'unsigned long',
  backingPixel: 'unsigned long',
  saveUnder: 'int',
  eventMask: 'long',
  doNotPropagateMask: 'long',
  overrideRedirect: 'int',
  colormap: 'unsigned long',
  cursor: 'unsigned long',
})
const changeAttributes = library.func(
  'int XChangeWindowAttributes(void *display, unsigned long window, unsigned long mask, XSetWindowAttributes *attributes)',
)
const withdraw = library.func('int XWithdrawWindow(void *display, unsigned long window, int screen)')
const iconify = library.func('int XIconifyWindow(void *display, unsigned long window, int screen)')
const map = library.func('int XMapRaised(void *display, unsigned long window)')
const raise = library.func('int XRaiseWindow(void *display, unsigned long window)')
const moveResize = library.func(
  'int XMoveResizeWindow(void *display, unsigned long window, int x, int y, unsigned int width, unsigned int height)',
)
const getFocus = library.func('int XGetInputFocus(void *display, _Out_ unsigned long *window, _Out_ int *revertTo)')
const setFocus = library.func(
  'int XSetInputFocus(void *display, unsigned long window, int revertTo, unsigned long time)',
)
const queryPointer = library.func(
  'int XQueryPointer(void *display, unsigned long window, _Out_ unsigned long *root, _Out_ unsigned long *child, _Out_ int *rootX, _Out_ int *rootY, _Out_ int *x, _Out_ int *y, _Out_ unsigned int *mask)',
)
const sendEvent = library.func(
  'int XSendEvent(void *display, unsigned long window, int propagate, long mask, const uint8_t *event)',
)
const displayWidth = library.func('int XDisplayWidth(void *display, int screen)')
const displayHeight = library.func('int XDisplayHeight(void *display, int screen)')
const combineShape = extensions.func(
  'void XShapeCombineRectangles(void *display, unsigned long window, int kind, int x, int y, void *rectangles, int count, int operation, int order)',
)
const combineMask = extensions.func(
  'void XShapeCombineMask(void *display, unsigned long window, int kind, int x, int y, unsigned long pixmap, int operation)',
)

const OVERRIDE_REDIRECT = 1 << 9
const CLIENT_MESSAGE = 33
const FOR_WINDOW_MANAGER = (1 << 19) | (1 << 20)
const REVERT_TO_PARENT = 2
const VISIBLE_SHAPE = 0
const INPUT_SHAPE = 2

// A window may vanish between two calls. The library's own answer to that would end the process.
koffi.proto('int XErrorHandler(void *display, void *event)')
let errors = 0
const noteError = () => {
  errors += 1
  return 0
}
setErrorHandler(koffi.register(noteError, koffi.pointer('XErrorHandler')))

/** How many calls of a step the display refused. The step itself waits for the answers. */
export function countErrors(step: () => void): number {
  const before = errors
  step()
  return errors - before
}

const display = openDisplay(null)
if (!display) throw new Error(`The X display ${process.env.DISPLAY} can't be opened`)
const root = Number(rootWindow(display))

const settle = () => sync(display, 0)
const atom = (name: string) => internAtom(display, name, 0)

function childrenOf(window: number): number[] {
  const children = [null]
  const count = [0]
  queryTree(display, window, [0], [0], children, count)
  if (!children[0]) return []
  const list = Array.from<number | bigint, number>(koffi.decode(children[0], 'unsigned long', count[0] ?? 0), Number)
  free(children[0])
  return list
}

function property(window: number, name: string, type: string): any {
  const count = [0]
  const data = [null]
  getProperty(display, window, atom(name), 0, 1024, 0, 0, [0], [0], count, [0], data)
  if (!data[0]) return undefined
  const value = count[0] ? koffi.decode(data[0], type, count[0]) : undefined
  const copy = typeof value === 'object' ? Array.from(value as Iterable<number | bigint>, Number) : value
  free(data[0])
  return copy
}

export function findWindow(title: string, below = root): number | undefined {
  const name = property(below, '_NET_WM_NAME', 'char')
  if ((Array.isArray(name) ? String.fromCharCode(...name) : name) === title) return below
  for (const child of childrenOf(below)) {
    const found = findWindow(title, child)
    if (found) return found
  }
  return undefined
}

export function screenSize(): Size {
  return { width: displayWidth(display, 0), height: displayHeight(display, 0) }
}

export function workArea(): Rectangle {
  const [x, y, width, height] = property(root, '_NET_WORKAREA', 'unsigned long') ?? []
  return width && height ? { x, y, width, height } : { x: 0, y: 0, ...screenSize() }
}

export function pointerPosition(): Point {
  const x = [0]
  const y = [0]
  queryPointer(display, root, [0], [0], x, y, [0], [0], [0])
  return { x: x[0] ?? 0, y: y[0] ?? 0 }
}

export function focusedWindow(): number {
  const window = [0]
  getFocus(display, window, [0])
  return Number(window[0])
}

export function focusWindow(window: number): void {
  setFocus(display, window, REVERT_TO_PARENT, 0)
  settle()
}

interface Appearance {
  isActivated: boolean
  /** The window manager leaves a free window alone: no frame, no taskbar, and never the keyboard. */
  isFree: boolean
}

export function showWindow(window: number, { isActivated, isFree }: Appearance): void {
  setFree(window, isFree)
  // By this agreement a window manager gives a new window the keyboard, or leaves it where it is.
  const lastUse = atom('_NET_WM_USER_TIME')
  if (isActivated) deleteProperty(display, window, lastUse)
  else changeProperty(display, window, lastUse, atom('CARDINAL'), 32, 0, new BigUint64Array([0n]), 1)
  map(display, window)
  settle()
}

export function hideWindow(window: number): void {
  withdraw(display, window, 0)
  settle()
}

export function minimizeWindow(window: number): void {
  iconify(display, window, 0)
  settle()
}

export function raiseWindow(window: number): void {
  raise(display, window)
  settle()
}

/** Asks the window manager to keep a window above others; free windows are there anyway. */
export function keepAbove(window: number, isAbove: boolean): void {
  const message = Buffer.alloc(192)
  message.writeInt32LE(CLIENT_MESSAGE, 0)
  message.writeBigUInt64LE(BigInt(window), 32)
  message.writeBigUInt64LE(BigInt(atom('_NET_WM_STATE')), 40)
  message.writeInt32LE(32, 48)
  message.writeBigUInt64LE(BigInt(isAbove), 56)
  message.writeBigUInt64LE(BigInt(atom('_NET_WM_STATE_ABOVE')), 64)
  sendEvent(display, root, 0, FOR_WINDOW_MANAGER, message)
  settle()
}

export function placeWindow(window: number, { x, y, width, height }: Rectangle): void {
  moveResize(
    display,
    window,
    Math.round(x),
    Math.round(y),
    Math.max(1, Math.round(width)),
    Math.max(1, Math.round(height)),
  )
  settle()
}

function setFree(window: number, isFree: boolean): void {
  changeAttributes(display, window, OVERRIDE_REDIRECT, { overrideRedirect: Number(isFree) })
}

export function classOf(window: number): string | undefined {
  const names = property(window, 'WM_CLASS', 'uint8_t')
  return Array.isArray(names) ? String.fromCharCode(...names).split('\0')[1] : undefined
}

const NAMING_MS = 1000

/**
 * Answers a function that frees a program's windows made since, before they appear: the window manager
 * would give each of them the keyboard.
 */
export function watchNewWindows(className: string): () => void {
  const known = new Set(childrenOf(root))
  const nameless = new Map<number, number>()
  return () => {
    for (const window of childrenOf(root)) {
      if (known.has(window)) continue
      const name = classOf(window)
      if (name === undefined) {
        // Most get it at once, and some never.
        const seenAt = nameless.get(window) ?? performance.now()
        nameless.set(window, seenAt)
        if (performance.now() - seenAt > NAMING_MS) known.add(window)
        continue
      }
      known.add(window)
      if (name !== className) continue
      setFree(window, true)
      settle()
    }
  }
}

export function removeFrame(window: number): void {
  const hints = atom('_MOTIF_WM_HINTS')
  const onlyDecorations = 2n
  changeProperty(display, window, hints, hints, 32, 0, new BigUint64Array([onlyDecorations, 0n, 0n, 0n, 0n]), 5)
  settle()
}

export function letMouseThrough(window: number, isThrough: boolean): void {
  if (isThrough) combineShape(display, window, INPUT_SHAPE, 0, 0, null, 0, 0, 0)
  else combineMask(display, window, INPUT_SHAPE, 0, 0, 0, 0)
  settle()
}

/** Leaves of a window only these rectangles, each as x, y, width and height. */
export function cutWindow(window: number, rectangles: [number, number, number, number][]): void {
  combineShape(display, window, VISIBLE_SHAPE, 0, 0, Int16Array.from(rectangles.flat()), rectangles.length, 0, 0)
  settle()
}
