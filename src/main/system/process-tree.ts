import { type ChildProcess, execFile } from 'node:child_process'
import { win32 } from 'node:path'

const isWindows = process.platform === 'win32'

/**
 * For the `spawn` of a process that is later ended with all that it has started: a group of its own, in which
 * all of that stays with it. Windows needs none: there a process without one always ends with its starter.
 */
export const OWN_GROUP = { detached: !isWindows }

/** Ends a process of its own group together with everything that it started. */
export function endProcessTree(child: ChildProcess): void {
  if (isWindows && child.pid !== undefined) {
    const taskkill = win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'taskkill.exe')
    execFile(taskkill, ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true }, () => {})
  } else endGroup(child)
}

export function endGroup({ pid }: ChildProcess): void {
  if (pid === undefined) return
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // Nothing of it is left.
  }
}
