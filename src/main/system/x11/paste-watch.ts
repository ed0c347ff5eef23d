import { setTimeout as pause } from 'node:timers/promises'
import { type ForeignFunctions, loadForeignFunctions } from '../foreign-functions.ts'
import type { PasteSource } from '../synthetic-keys.ts'
import { askX11Display } from './display.ts'
import { isPasteKeyLatinOnX11 } from './keys.ts'

const ALL_CLIENTS = 3
const FROM_CLIENT = 1
const CONVERT_SELECTION = 24
/** Where the fields of that request lie, in the byte order of this machine. */
const REQUEST = { target: 12, length: 24 }
const READ_EVERY_MS = 10
/** A program fetches a text in several questions. */
const QUIET_MS = 250
const LONGEST_QUIET_MS = 2000
/** A field that can be read, and doesn't show the text yet, may fetch it again after so long. */
const UNSEEN_QUIET_MS = 1000
/** Who began late may take so many times as long for the rest. */
const SLOWER = 5

/**
 * Programs that tell nothing about themselves may fetch the text over a second connection. Of all others that is a
 * clipboard manager.
 */
const COMPANION_MS = 250

interface PasteOptions {
  hasField?: boolean
  /** Whether the field shows the text by now, where it can be read. */
  look?: { isShown: boolean } | undefined
}

export interface PasteWatch {
  /** The questions from here on are those of the paste. Resolves at the first that fetches the text. */
  keysSent(): Promise<void>
  /** Resolves when the program has fetched the text and asks no more, false when it never did, null when that is unknown. */
  isTaken(patienceMs: number, options?: PasteOptions): Promise<boolean | null>
  close(): void
}

type Library = ReturnType<typeof bind>
let library: Library | undefined

/**
 * Sees when the program of the focused window fetches the clipboard. Null where that can't be seen: off
 * X displays, and for windows of the program that owns the clipboard, which has no need to ask.
 */
export function watchX11Paste(focused: number, source: PasteSource): PasteWatch | null {
  const programOf = askX11Display()?.programOf
  if (!programOf) return null
  try {
    library ??= bind(loadForeignFunctions())
  } catch {
    return null
  }
  const x11 = library
  const control = x11.openDisplay(null)
  if (!control) return null
  const atom = (name: string) => Number(x11.internAtom(control, name, 0))
  const owner = Number(x11.getSelectionOwner(control, atom(source === 'selection' ? 'PRIMARY' : 'CLIPBOARD')))
  const program = programOf(focused)
  const canRecord = x11.queryVersion(control, [0], [0]) !== 0
  const data = canRecord && programOf(owner) !== program ? x11.openDisplay(null) : null
  if (!data) {
    x11.closeDisplay(control)
    return null
  }

  const isFetchedTwice = isPasteKeyLatinOnX11()
  const noContent = [atom('TARGETS'), atom('TIMESTAMP')]
  let sentAt = Number.POSITIVE_INFINITY
  let firstAt: number | undefined
  let lastAt = 0
  let fetches = 0
  let asksOn = false
  let companionAt: number | undefined
  const fetched = Promise.withResolvers<void>()
  /** Some programs leave the clipboard to another one, or fetch each new text at once. */
  let mayHaveFetched = false
  const note = (asker: number, target: number) => {
    const now = performance.now()
    const isContent = !noContent.includes(target)
    const isAfterKeys = now >= sentAt
    if (asker === program || isAfterKeys) mayHaveFetched ||= isContent
    if (isAfterKeys && isContent && asker !== program) companionAt = now
    if (asker !== program || !isAfterKeys) return
    firstAt ??= now
    lastAt = now
    asksOn = fetches > 0
    if (!isContent) return
    fetched.resolve()
    fetches += 1
  }
  const range = x11.allocateRange()
  x11.foreign.encode(range, 0, 'uint8_t', CONVERT_SELECTION)
  x11.foreign.encode(range, 1, 'uint8_t', CONVERT_SELECTION)
  const context = x11.createContext(control, 0, [ALL_CLIENTS], 1, [range], 1)
  x11.free(range)
  x11.synchronise(control, 0)
  x11.enableContext(data, context, x11.listener, null)
  const read = () => x11.listen(note, () => x11.processReplies(data))
  const reading = setInterval(read, READ_EVERY_MS)

  return {
    keysSent() {
      read()
      sentAt = performance.now()
      return fetched.promise
    },
    async isTaken(patienceMs, { hasField, look } = {}) {
      const startedAt = performance.now()
      while (true) {
        read()
        if (look?.isShown) return true
        const now = performance.now()
        // Who is slow to begin is slow to go on.
        const lateness = (firstAt ?? sentAt) - sentAt
        const shortest = look && fetches === 1 ? UNSEEN_QUIET_MS : QUIET_MS
        const quiet = Math.min(LONGEST_QUIET_MS, Math.max(shortest, lateness))
        // Chromium itself fetches the text at Ctrl+V, and looks again at what is there; the page, which may be busy,
        // fetches it once more to insert it. Its address bar does without, and so does the page in a Russian layout.
        const isWhole = fetches > 1 || (fetches === 1 && !(asksOn && isFetchedTwice))
        if (isWhole && now - lastAt >= quiet) return true
        const companionQuiet = now - Math.max(startedAt, companionAt ?? now)
        if (hasField === undefined && firstAt === undefined && companionQuiet >= COMPANION_MS) return true
        const patience = Math.max(patienceMs, SLOWER * lateness)
        if (now - Math.max(startedAt, firstAt ?? 0) >= patience) {
          // Chromium has it, but not its page, which was busy all the time and won't paste it any more.
          if (look && fetches === 1) return null
          return hasField !== false && mayHaveFetched
        }
        await pause(READ_EVERY_MS)
      }
    },
    close() {
      clearInterval(reading)
      x11.disableContext(control, context)
      x11.synchronise(control, 0)
      read()
      x11.freeContext(control, context)
      x11.closeDisplay(data)
      x11.closeDisplay(control)
    },
  }
}

function bind(foreign: ForeignFunctions) {
  const x11 = foreign.load('libX11.so.6')
  const record = foreign.load('libXtst.so.6')
  const freeData = record.func('void XRecordFreeData(void *data)')
  const intercepted = foreign.struct({
    program: 'unsigned long',
    time: 'unsigned long',
    sequence: 'unsigned long',
    category: 'int',
    isSwapped: 'int',
    bytes: 'void *',
    length: 'unsigned long',
  })
  let note: ((program: number, target: number) => void) | undefined
  const listener = foreign.register(
    (_closure: unknown, data: unknown) => {
      const { program, category, isSwapped, bytes, length } = foreign.decode(data, intercepted)
      if (category === FROM_CLIENT && !isSwapped && Number(length) * 4 >= REQUEST.length) {
        note?.(Number(program), foreign.decode(bytes, REQUEST.target, 'uint32_t'))
      }
      freeData(data)
    },
    foreign.pointer(foreign.proto('void', ['void *', 'void *'])),
  )
  return {
    foreign,
    listener,
    listen(listening: typeof note, read: () => void) {
      note = listening
      read()
    },
    openDisplay: x11.func('void *XOpenDisplay(const char *name)'),
    closeDisplay: x11.func('int XCloseDisplay(void *display)'),
    internAtom: x11.func('unsigned long XInternAtom(void *display, const char *name, int onlyIfExists)'),
    getSelectionOwner: x11.func('unsigned long XGetSelectionOwner(void *display, unsigned long selection)'),
    synchronise: x11.func('int XSync(void *display, int discard)'),
    free: x11.func('int XFree(void *data)'),
    queryVersion: record.func('int XRecordQueryVersion(void *display, _Out_ int *major, _Out_ int *minor)'),
    allocateRange: record.func('void *XRecordAllocRange()'),
    createContext: record.func(
      'unsigned long XRecordCreateContext(void *display, int flags, unsigned long *clients, int clientCount, void **ranges, int rangeCount)',
    ),
    enableContext: record.func(
      'int XRecordEnableContextAsync(void *display, unsigned long context, void *callback, void *closure)',
    ),
    processReplies: record.func('void XRecordProcessReplies(void *display)'),
    disableContext: record.func('int XRecordDisableContext(void *display, unsigned long context)'),
    freeContext: record.func('int XRecordFreeContext(void *display, unsigned long context)'),
  }
}
