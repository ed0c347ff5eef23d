import { win32 } from 'node:path'

/**
 * Always the system's own 5.1: later versions have lost the bridge to the Windows Runtime, and what a bare name finds
 * may be anybody's.
 */
export function powershellPath(): string {
  const windows = process.env.SystemRoot || process.env.windir || 'C:\\Windows'
  return win32.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}
