import { type ChildProcess, spawn } from 'node:child_process'
import { endGroup } from './process-tree.ts'

const isWindows = process.platform === 'win32'

/** For what is left once nobody holds the other end of its input; one that still ends in order is given the time. */
const WATCHMAN = 'read _; sleep 2; kill -9 "-$0"'

/**
 * Lets a process of its own group, with all that it has started, end at the latest with this program, also when that is
 * killed, and when the process itself is stopped or hangs.
 */
export function bindToProgram(child: ChildProcess): void {
  if (child.pid === undefined) return
  const end = () => endAtOnce(child)
  process.once('exit', end)
  const watchman = isWindows ? undefined : watch(child.pid)
  child.once('exit', () => {
    process.off('exit', end)
    end()
    watchman?.kill('SIGKILL')
  })
}

export function endAtOnce(child: ChildProcess): void {
  if (isWindows) child.kill('SIGKILL')
  else endGroup(child)
}

function watch(pid: number): ChildProcess {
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
