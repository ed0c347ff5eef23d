import { win32 } from 'node:path'

/**
 * Always the system's own 5.1: later versions have lost the bridge to the Windows Runtime, and what a bare name finds
 * may be anybody's.
 */
export function powershellPath(): string {
  const windows = process.env.SystemRoot || process.env.windir || 'C:\\Windows'
  return win32.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}

/** It then reads its script from its input: one that is encoded in the command line is often taken for an attack. */
export const POWERSHELL_FROM_INPUT = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', '-']

/** It reads line by line, and a statement of several lines up to an empty one. */
export function asPowershellInput(script: string): string {
  return `${script.trim().replaceAll(/\n\s*\n/g, '\n')}\n\n`
}
