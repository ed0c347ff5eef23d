import koffi from 'koffi'

const connectionNumber = koffi.load('libX11.so.6').func('int XConnectionNumber(void *display)')
const poll = koffi.load('libc.so.6').func('int poll(void *files, unsigned long count, int timeout)')

const POLL_IN = 1

/** Waits on a thread of its own until the display sends something; false when the time is over. */
export function hasNews(display: unknown, patienceMs: number): Promise<boolean> {
  const file = Buffer.alloc(8)
  file.writeInt32LE(connectionNumber(display), 0)
  file.writeInt16LE(POLL_IN, 4)
  return new Promise((resolve) => {
    poll.async(file, 1, patienceMs, (_failure: unknown, ready: number) => resolve(ready > 0))
  })
}
