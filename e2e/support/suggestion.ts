import { until } from './display.ts'
import type { Program } from './program.ts'

const PAUSE_MS = 5000

/**
 * Waits until this is suggested. On a busy machine keys come in bursts: what is typed soon after a burst that was
 * read for a suggestion gets none of its own before the next key.
 */
export async function isSuggested({ popup, display }: Pick<Program, 'popup' | 'display'>, text: string): Promise<void> {
  const overlay = await popup('suggestion-overlay')
  const suggestion = overlay.locator('.visible').getByText(text)
  await until(`the suggestion "${text}"`, async () => {
    const isShown = await suggestion.waitFor({ timeout: PAUSE_MS }).then(
      () => true,
      () => false,
    )
    if (!isShown) await display.press('space', 'BackSpace')
    return isShown
  })
}
