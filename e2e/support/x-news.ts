import koffi from 'koffi'

const connectionNumber = koffi.load('libX11.so.6').func('int XConnectionNumber(void *display)')
const library = koffi.load('libc.so.6')
const poll = library.func('int poll(void *files, unsigned long count, int timeout)')
const openPipe = library.func('int pipe2(_Inout_ int *ends, int flags)')
const close = library.func('int close(int file)')

const POLL_IN = 1
const CLOSED_IN_CHILDREN = 0o2000000
const FILE_SIZE = 8
const ANSWER_OFFSET = 6

// The program's end waits for its threads, so a closed pipe calls them back.
const ends = [-1, -1]
openPipe(ends, CLOSED_IN_CHILDREN)
const [readEnd = -1, writeEnd = -1] = ends
process.once('exit', () => close(writeEnd))

function filesOf(display: unknown): Buffer {
  const files = Buffer.alloc(2 * FILE_SIZE)
  for (const [index, file] of [connectionNumber(display), readEnd].entries()) {
    files.writeInt32LE(file, index * FILE_SIZE)
    files.writeInt16LE(POLL_IN, index * FILE_SIZE + 4)
  }
  return files
}

/** Waits on a thread of its own until the display sends something; false when the time is over. */
export function hasNews(display: unknown, patienceMs: number): Promise<boolean> {
  const files = filesOf(display)
  return new Promise((resolve) => {
    // The answer is read from the same memory, which has to live until then.
    poll.async(files, 2, patienceMs, () => resolve(files.readInt16LE(ANSWER_OFFSET) !== 0))
  })
}

/** The same for a moment in which nothing else matters. */
export function hasNewsWithin(display: unknown, patienceMs: number): boolean {
  return poll(filesOf(display), 1, patienceMs) > 0
}
