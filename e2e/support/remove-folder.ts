import { rmSync } from 'node:fs'

/** Deletes a test's folder, also while processes that are just ending still write to it. */
export function removeFolder(path: string): void {
  rmSync(path, { recursive: true, force: true, maxRetries: 30 })
}
