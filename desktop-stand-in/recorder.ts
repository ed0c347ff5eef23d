interface RecordedCall {
  /** Such as "shell.openExternal" or "BrowserWindow.show". */
  name: string
  values: unknown[]
  /** The window, tray or notification it was called on. */
  target?: unknown
}

/** What the program asked of the desktop, oldest first. */
export const recordedCalls: RecordedCall[] = []

const LIMIT = 10_000

export function record(name: string, values: unknown[] = [], target?: unknown): void {
  recordedCalls.push({ name, values, target })
  if (recordedCalls.length > LIMIT) recordedCalls.splice(0, LIMIT / 2)
}
