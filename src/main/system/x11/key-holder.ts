import { extname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { causeOf } from '../../../shared/errors.ts'
import { getLogger } from '../logger.ts'
import type { openX11Keyboard } from './keyboard.ts'
import type { KeyHolder } from './release-thread.ts'

const [SYNCHRONOUS, CURRENT_TIME, NOTHING, GRANTED] = [0, 0, 0, 0]
const [INPUT_ONLY, OVERRIDE_REDIRECT] = [2, 1 << 9]
/** `XSetWindowAttributes`, where that attribute stands. */
const ATTRIBUTES = { size: 112, overrideRedirect: 88 }
/** The build makes a script of its own of it. */
const THREAD = new URL(`./release-thread${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)

const log = getLogger('x11-key-holder')

/**
 * Has the display keep what the user types and clicks, and give it to their programs afterwards. It ends by itself:
 * with this process, and after a second through a thread that waits for nothing else.
 */
export function openKeyHolder({ x11, display, root, synchronise }: NonNullable<ReturnType<typeof openX11Keyboard>>) {
  const grab = x11.func(
    'int XGrabPointer(void *display, unsigned long window, int ownerEvents, unsigned int events, int pointerMode, int keyboardMode, unsigned long confinedTo, unsigned long cursor, unsigned long time)',
  )
  const release = x11.func('int XUngrabPointer(void *display, unsigned long time)')
  const map = x11.func('int XMapWindow(void *display, unsigned long window)')
  const attributes = Buffer.alloc(ATTRIBUTES.size)
  // No window manager gives it a frame or the focus.
  attributes.writeInt32LE(1, ATTRIBUTES.overrideRedirect)
  const create = x11.func(
    'unsigned long XCreateWindow(void *display, unsigned long parent, int x, int y, unsigned int width, unsigned int height, unsigned int border, int depth, unsigned int kind, void *visual, unsigned long mask, uint8_t *attributes)',
  )
  const window = Number(create(display, root, -1, -1, 1, 1, 0, 0, INPUT_ONLY, null, OVERRIDE_REDIRECT, attributes))
  // Opened here: who opens one keeps all threads from pressing keys, and would wait forever while this one has the
  // display to itself for that.
  const connection: unknown = x11.func('void *XOpenDisplay(const char *name)')(null)
  const thread = new Worker(THREAD, { workerData: { display: connection, window } satisfies KeyHolder })
  thread.unref()
  let isGuarded = true
  thread.on('error', (thrown) => {
    isGuarded = false
    log.error(`The user's keys can't be held: ${causeOf(thrown)}`)
  })
  let isHolding = false

  return {
    /**
     * False while another program does so, or a button is held. To take the keyboard itself would take the focus from
     * the field.
     */
    hold(): boolean {
      if (!isGuarded) return false
      thread.postMessage(true)
      map(display, window)
      isHolding =
        grab(display, window, 0, NOTHING, SYNCHRONOUS, SYNCHRONOUS, NOTHING, NOTHING, CURRENT_TIME) === GRANTED
      return isHolding
    },
    letGo(): void {
      if (!isHolding) return
      isHolding = false
      release(display, CURRENT_TIME)
      synchronise()
      thread.postMessage(false)
    },
  }
}
