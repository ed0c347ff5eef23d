import { type ChildProcess, spawn } from 'node:child_process'

const isWindows = process.platform === 'win32'

/**
 * For the `spawn` of a process that gets bound: a group of its own, in which all that it starts stays with
 * it. Windows needs none: there a process without one always ends with its starter.
 */
export const OWN_GROUP = { detached: !isWindows }

/** For what is left once nobody holds the other end of its input; one that still ends in order is given the time. */
const WATCHMAN = 'read _; sleep 2; kill -9 "-$0"'

/**
 * Lets a process, with all that it has started, end at the latest with this program, also when that is
 * killed, and when the process itself is stopped or hangs.
 */
export function bindToProgram(child: ChildProcess): void {
  const end = () => endAtOnce(child)
  process.once('exit', end)
  const watchman = isWindows ? undefined : watch(child)
  child.once('exit', () => {
    process.off('exit', end)
    end()
    watchman?.kill('SIGKILL')
  })
}

export function endAtOnce(child: ChildProcess): void {
  if (isWindows || child.pid === undefined) {
    child.kill('SIGKILL')
    return
  }
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // Nothing of it is left.
  }
}

function watch({ pid }: ChildProcess): ChildProcess | undefined {
  if (pid === undefined) return undefined
  const watchman = spawn('/bin/sh', ['-c', WATCHMAN, String(pid)], {
    // Whoever ends this program's whole group must not end the watchman first.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  watchman.on('error', () => {})
  watchman.stdin.on('error', () => {})
  watchman.unref()
  ;(watchman.stdin as unknown as { unref(): void }).unref()
  return watchman
}
