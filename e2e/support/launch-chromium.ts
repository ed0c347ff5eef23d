import { type BrowserContext, chromium, errors } from 'playwright-core'
import { chromiumPath } from './chromium-path.ts'

type LaunchOptions = NonNullable<Parameters<typeof chromium.launchPersistentContext>[1]>

/** It takes a second or two. */
const PATIENCE_MS = 30_000

export async function launchChromium(profile: string, options: LaunchOptions): Promise<BrowserContext> {
  const launch = (timeout?: number) =>
    chromium.launchPersistentContext(profile, {
      executablePath: chromiumPath(),
      viewport: null,
      // Chromium refuses to start as root with its sandbox.
      chromiumSandbox: process.getuid?.() !== 0,
      ...options,
      ...(timeout && { timeout }),
    })
  try {
    return await launch(PATIENCE_MS)
  } catch (thrown) {
    if (!(thrown instanceof errors.TimeoutError)) throw thrown
    // Rarely its graphics process fails, and it never opens a window.
    return launch()
  }
}
