import { execFile, execFileSync } from 'node:child_process'
import { promisify } from 'node:util'
import koffi from 'koffi'
import type { ClipboardStore } from '../../desktop-stand-in/clipboard.ts'
import { hasNews, hasNewsWithin } from './x-news.ts'

const library = koffi.load('libX11.so.6')
const openDisplay = library.func('void *XOpenDisplay(const char *name)')
const internAtom = library.func('unsigned long XInternAtom(void *display, const char *name, int onlyIfExists)')
const rootWindow = library.func('unsigned long XDefaultRootWindow(void *display)')
const createWindow = library.func(
  'unsigned long XCreateSimpleWindow(void *display, unsigned long parent, int x, int y, unsigned int width, unsigned int height, unsigned int border, unsigned long borderPixel, unsigned long background)',
)
const setOwner = library.func(
  'int XSetSelectionOwner(void *display, unsigned long selection, unsigned long owner, unsigned long time)',
)
const getOwner = library.func('unsigned long XGetSelectionOwner(void *display, unsigned long selection)')
const pending = library.func('int XPending(void *display)')
const nextEvent = library.func('int XNextEvent(void *display, _Out_ uint8_t *event)')
const sendEvent = library.func(
  'int XSendEvent(void *display, unsigned long window, int propagate, long mask, const uint8_t *event)',
)
const flush = library.func('int XFlush(void *display)')
const longestRequest = library.func('long XExtendedMaxRequestSize(void *display)')
const changeProperty = library.func(
  'int XChangeProperty(void *display, unsigned long window, unsigned long property, unsigned long type, int format, int mode, const void *data, int count)',
)

// A window may vanish while it pastes. The library's own answer to that would end the process.
koffi.proto('int XErrorHandler(void *display, void *event)')
const ignore = () => 0
library.func('void *XSetErrorHandler(void *handler)')(koffi.register(ignore, koffi.pointer('XErrorHandler')))

const EVENT_BYTES = 192
/** The display counts requests in words of four bytes, and each begins with some of its own. */
const [WORD_BYTES, REQUEST_HEAD_WORDS] = [4, 8]
/** A paste follows a copy within this time, and its questions each other: whoever pastes asks many, one by one. */
const QUESTIONS_APART_MS = 50
/** How often questions are looked for while they are likely, and how often once none came for a while. */
const WATCH_MS = 5
const QUIET_WATCH_MS = 50
const QUIET_AFTER_MS = 5000
/**
 * Chromium misses answers that come at once, before it waits for them. Timers know no less than a whole
 * millisecond, and a paste asks nearly twenty questions.
 */
const ANSWER_AFTER_MS = 0.05
/** The next question of a paste comes in less, and nothing else is done until then: it would make each of them wait. */
const NEXT_QUESTION_MS = 2
const clock = new Int32Array(new SharedArrayBuffer(4))
/**
 * Chromium may read an answer before it begins to wait for it, and then sleeps until the next event,
 * for so long that the text has left the clipboard: it is woken when no other question follows.
 */
const WAKE_AFTER_MS = 5
const CLIENT_MESSAGE = 33
const SELECTION_CLEAR = 29
const SELECTION_REQUEST = 30
const SELECTION_NOTIFY = 31
/** Where the fields of a selection request lie on the 64-bit systems that Node runs on. */
const REQUEST = { requestor: 40, selection: 48, target: 56, property: 64, time: 72 }
const MESSAGE = { window: 32, type: 40, format: 48 }
const NOTICE = { requestor: 32, selection: 40, target: 48, property: 56, time: 64 }

/** Ways to ask for the same text, and targets that are no content. */
const PLAIN_TEXT = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING', 'TEXT', 'COMPOUND_TEXT']
const NO_CONTENT = ['TARGETS', 'MULTIPLE', 'TIMESTAMP', 'SAVE_TARGETS', 'DELETE']
const KNOWN = ['text/html', 'text/rtf', 'image/png']

const rawFormat = (target: string) => `electron application/osclipboard;format="${target}"`

function typeOf(target: string): string {
  if (PLAIN_TEXT.includes(target)) return 'text/plain'
  return KNOWN.includes(target) ? target : rawFormat(target)
}

function targetsOf(type: string): string[] {
  if (type === 'text/plain') return PLAIN_TEXT
  return [/format="(.*)"$/.exec(type)?.[1] ?? type]
}

const run = promisify(execFile)

async function askOwner(selection: string, target: string): Promise<Buffer | undefined> {
  try {
    const options = { encoding: 'buffer', timeout: 1000, maxBuffer: 2 ** 28 } as const
    return (await run('xclip', ['-selection', selection, '-o', '-t', target], options)).stdout
  } catch {
    return undefined
  }
}

/** The display's clipboard: what was written here is handed to whoever pastes, in every format. */
export class XClipboard implements ClipboardStore {
  readonly #display = openDisplay(null)
  readonly #window = createWindow(this.#display, rootWindow(this.#display), 0, 0, 1, 1, 0, 0, 0)
  readonly #atoms = new Map<string, number>()
  readonly #name: 'clipboard' | 'primary'
  readonly #selection: number
  readonly selection: XClipboard | undefined
  #own: Map<string, Buffer> | undefined
  #watch: NodeJS.Timeout | undefined
  #isAwaitingQuestions = false
  #lastQuestion = 0
  #asker: bigint | undefined

  constructor(name: 'clipboard' | 'primary' = 'clipboard') {
    this.#name = name
    this.#selection = this.#atom(name.toUpperCase())
    if (name === 'clipboard') this.selection = new XClipboard('primary')
    process.once('exit', () => this.#leaveText())
  }

  /** Kept, since each question to the display would make whoever pastes wait. */
  #atom(name: string): number {
    let atom = this.#atoms.get(name)
    if (atom === undefined) {
      atom = Number(internAtom(this.#display, name, 0))
      this.#atoms.set(name, atom)
    }
    return atom
  }

  async read(): Promise<Map<string, Buffer | undefined>> {
    this.#serve()
    if (this.#own) return new Map(this.#own)
    const answer = await askOwner(this.#name, 'TARGETS')
    if (!answer && Number(getOwner(this.#display, this.#selection))) {
      throw new Error("The clipboard's owner doesn't tell what it holds")
    }
    const targets = String(answer ?? '').split('\n')
    const wanted = new Map<string, string>()
    for (const target of targets) {
      if (target && !NO_CONTENT.includes(target) && !wanted.has(typeOf(target))) wanted.set(typeOf(target), target)
    }
    // What is too large to be handed on from here had better stay with its owner.
    const longest = (Number(longestRequest(this.#display)) - REQUEST_HEAD_WORDS) * WORD_BYTES
    return new Map(
      await Promise.all(
        [...wanted].map(async ([type, target]) => {
          const answer = await askOwner(this.#name, target)
          return [type, answer && answer.length <= longest ? answer : undefined] as const
        }),
      ),
    )
  }

  async write(formats: Map<string, Buffer>): Promise<void> {
    this.#own = new Map(formats)
    setOwner(this.#display, this.#selection, this.#window, 0)
    flush(this.#display)
    void this.#serveAtOnce()
    this.#watchEvery(WATCH_MS)
  }

  #watchEvery(milliseconds: number): void {
    clearInterval(this.#watch)
    const look = () => {
      this.#serve()
      const isQuiet = performance.now() - this.#lastQuestion > QUIET_AFTER_MS
      const wanted = isQuiet ? QUIET_WATCH_MS : WATCH_MS
      if (this.#own && wanted !== milliseconds) this.#watchEvery(wanted)
    }
    this.#watch = setInterval(look, milliseconds).unref()
  }

  #serve(): void {
    while (this.#own && pending(this.#display)) {
      const event = Buffer.alloc(EVENT_BYTES)
      nextEvent(this.#display, event)
      const type = event.readInt32LE(0)
      if (type === SELECTION_REQUEST) {
        this.#answer(event)
        this.#asker = event.readBigUInt64LE(REQUEST.requestor)
        this.#lastQuestion = performance.now()
        void this.#serveAtOnce()
      }
      if (type === SELECTION_CLEAR) {
        this.#own = undefined
        clearInterval(this.#watch)
        this.#watch = undefined
      }
    }
  }

  /** Until no more questions come: each would else wait for the watch. */
  async #serveAtOnce(): Promise<void> {
    if (this.#isAwaitingQuestions) return
    this.#isAwaitingQuestions = true
    this.#lastQuestion = performance.now()
    while (this.#own && performance.now() - this.#lastQuestion < QUESTIONS_APART_MS) {
      if (await hasNews(this.#display, WAKE_AFTER_MS)) {
        do {
          Atomics.wait(clock, 0, 0, ANSWER_AFTER_MS)
          this.#serve()
        } while (this.#own && hasNewsWithin(this.#display, NEXT_QUESTION_MS))
      } else this.#wakeAsker()
    }
    this.#asker = undefined
    this.#isAwaitingQuestions = false
  }

  #wakeAsker(): void {
    if (this.#asker === undefined) return
    const message = Buffer.alloc(EVENT_BYTES)
    message.writeInt32LE(CLIENT_MESSAGE, 0)
    message.writeBigUInt64LE(this.#asker, MESSAGE.window)
    message.writeBigUInt64LE(BigInt(this.#atom('_VYRA_WAKE')), MESSAGE.type)
    message.writeInt32LE(32, MESSAGE.format)
    sendEvent(this.#display, Number(this.#asker), 0, 0, message)
    flush(this.#display)
  }

  #answer(request: Buffer): void {
    const field = (name: keyof typeof REQUEST) => Number(request.readBigUInt64LE(REQUEST[name]))
    const target = field('target')
    const property = field('property') || target
    const notice = Buffer.alloc(EVENT_BYTES)
    notice.writeInt32LE(SELECTION_NOTIFY, 0)
    for (const name of ['requestor', 'selection', 'target', 'time'] as const) {
      notice.writeBigUInt64LE(BigInt(field(name)), NOTICE[name])
    }

    const put = (type: number, format: 8 | 32, data: Uint8Array, count: number) => {
      changeProperty(this.#display, field('requestor'), property, type, format, 0, data, count)
      notice.writeBigUInt64LE(BigInt(property), NOTICE.property)
    }
    const offered = [...(this.#own ?? [])].flatMap(([type, data]) => targetsOf(type).map((name) => ({ name, data })))
    if (target === this.#atom('TARGETS')) {
      const atoms = BigUint64Array.from(['TARGETS', ...offered.map(({ name }) => name)], (name) =>
        BigInt(this.#atom(name)),
      )
      put(this.#atom('ATOM'), 32, new Uint8Array(atoms.buffer), atoms.length)
    } else {
      const found = offered.find(({ name }) => this.#atom(name) === target)
      if (found) put(target, 8, found.data, found.data.length)
    }
    sendEvent(this.#display, field('requestor'), 0, 0, notice)
    flush(this.#display)
  }

  /** On X the clipboard dies with its owner; the text at least outlives the program. */
  #leaveText(): void {
    this.#serve()
    const text = this.#own?.get('text/plain')
    if (!text) return
    try {
      execFileSync('xclip', ['-selection', this.#name], {
        input: text,
        stdio: ['pipe', 'ignore', 'ignore'],
        timeout: 1000,
      })
    } catch {
      // Without xclip the text is gone, as that of other programs is.
    }
  }
}
