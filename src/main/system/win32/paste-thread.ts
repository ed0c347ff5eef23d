import { parentPort } from 'node:worker_threads'
import { loadForeignFunctions } from '../foreign-functions.ts'
import { PASSING_MARKS, UNICODE_TEXT } from './clipboard.ts'

/** A text to offer; `claim` becomes 1 when it is offered, unless whoever asked has given up and made it 2. */
export interface PasteOrder {
  text: string
  claim: Int32Array
}

/** `isTarget` is false when some other program than the one in front has fetched the text. */
export type PasteNews = { kind: 'ready' } | { kind: 'offered' } | { kind: 'fetched'; isTarget: boolean }

const MESSAGE_ONLY = -3n
const WINDOW_PROCEDURE = -4
const RENDER_FORMAT = 0x305
const RENDER_ALL_FORMATS = 0x306
const DESTROY_CLIPBOARD = 0x307
const MOVEABLE = 2
const MESSAGE_BYTES = 64
const LOOK_EVERY_MS = 5
const TRIES = 50

const windows = bind()
/** What is offered is gone in a moment. */
const marks = PASSING_MARKS.map((name) => windows.registerFormat(name))
const message = Buffer.alloc(MESSAGE_BYTES)
const window = windows.createWindow(0, 'static', '', 0, 0, 0, 0, 0, MESSAGE_ONLY, 0, 0, 0)
let text = ''
let pump: NodeJS.Timeout | undefined

windows.setProcedure(window, WINDOW_PROCEDURE, (receiver, kind, first, second) => {
  if (kind === RENDER_FORMAT) {
    handOver()
    tell({ kind: 'fetched', isTarget: isTargetReading() })
    return 0
  }
  if (kind === RENDER_ALL_FORMATS) {
    if (windows.openClipboard(window)) {
      handOver()
      windows.closeClipboard()
    }
    return 0
  }
  if (kind === DESTROY_CLIPBOARD) {
    clearInterval(pump)
    pump = undefined
    return 0
  }
  return windows.defaultProcedure(receiver, kind, first, second)
})

parentPort?.on('message', (order: PasteOrder) => offer(order, TRIES))
tell({ kind: 'ready' })

/** Without content: Windows asks for that when a program fetches it. */
function offer(order: PasteOrder, tries: number): void {
  if (!windows.openClipboard(window)) {
    if (tries > 0) setTimeout(offer, LOOK_EVERY_MS, order, tries - 1)
    return
  }
  try {
    if (Atomics.compareExchange(order.claim, 0, 0, 1) !== 0) return
    windows.emptyClipboard()
    text = order.text
    windows.setClipboardData(UNICODE_TEXT, 0)
    for (const mark of marks) windows.setClipboardData(mark, windows.memoryOf(Buffer.alloc(4)))
  } finally {
    windows.closeClipboard()
  }
  pump ??= setInterval(() => {
    while (windows.peekMessage(message, window, 0, 0, 1));
  }, LOOK_EVERY_MS)
  tell({ kind: 'offered' })
}

function handOver(): void {
  windows.setClipboardData(UNICODE_TEXT, windows.memoryOf(Buffer.from(`${text}\0`, 'utf16le')))
}

function isTargetReading(): boolean {
  const programOf = (of: number | bigint) => {
    const id = [0]
    windows.getWindowThreadProcessId(of, id)
    return id[0]
  }
  const reader = windows.getOpenClipboardWindow()
  return Boolean(reader) && programOf(reader) === programOf(windows.getForegroundWindow())
}

function tell(news: PasteNews): void {
  parentPort?.postMessage(news)
}

type Handle = number | bigint
type Procedure = (window: Handle, message: number, first: Handle, second: Handle) => Handle

function bind() {
  const foreign = loadForeignFunctions()
  const user32 = foreign.load('user32.dll')
  const kernel32 = foreign.load('kernel32.dll')
  const procedure = foreign.pointer(
    foreign.proto('intptr_t __stdcall WindowProcedure(uintptr_t, uint32_t, uintptr_t, intptr_t)'),
  )
  const setWindowLong = user32.func('__stdcall', 'SetWindowLongPtrW', 'intptr_t', ['uintptr_t', 'int', procedure])
  const allocate = kernel32.func('uintptr_t __stdcall GlobalAlloc(uint32_t flags, uintptr_t size)')
  const lock = kernel32.func('void *__stdcall GlobalLock(uintptr_t memory)')
  const unlock = kernel32.func('int __stdcall GlobalUnlock(uintptr_t memory)')
  const copy = kernel32.func('void __stdcall RtlMoveMemory(void *to, const void *from, uintptr_t size)')
  return {
    createWindow: user32.func(
      'uintptr_t __stdcall CreateWindowExW(uint32_t extended, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, intptr_t parent, uintptr_t menu, uintptr_t program, uintptr_t parameter)',
    ),
    setProcedure(of: Handle, index: number, listener: Procedure): void {
      setWindowLong(of, index, foreign.register(listener, procedure))
    },
    defaultProcedure: user32.func(
      'intptr_t __stdcall DefWindowProcW(uintptr_t window, uint32_t message, uintptr_t first, intptr_t second)',
    ),
    peekMessage: user32.func(
      'int __stdcall PeekMessageW(void *message, uintptr_t window, uint32_t first, uint32_t last, uint32_t remove)',
    ),
    openClipboard: user32.func('int __stdcall OpenClipboard(uintptr_t window)'),
    emptyClipboard: user32.func('int __stdcall EmptyClipboard()'),
    closeClipboard: user32.func('int __stdcall CloseClipboard()'),
    setClipboardData: user32.func('uintptr_t __stdcall SetClipboardData(uint32_t format, uintptr_t data)'),
    registerFormat: user32.func('uint32_t __stdcall RegisterClipboardFormatW(str16 name)'),
    getOpenClipboardWindow: user32.func('uintptr_t __stdcall GetOpenClipboardWindow()') as () => Handle,
    getForegroundWindow: user32.func('uintptr_t __stdcall GetForegroundWindow()') as () => Handle,
    getWindowThreadProcessId: user32.func(
      'uint32_t __stdcall GetWindowThreadProcessId(uintptr_t window, _Out_ uint32_t *process)',
    ),
    /** Belongs to the clipboard once it has been handed over. */
    memoryOf(bytes: Buffer): Handle {
      const memory = allocate(MOVEABLE, bytes.length)
      copy(lock(memory), bytes, bytes.length)
      unlock(memory)
      return memory
    },
  }
}
