import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Display, PATIENCE_MS, until } from './display.ts'
import { launchChromium } from './launch-chromium.ts'
import { removeFolder } from './remove-folder.ts'

/** Another program's window with one big text field, as a letter or a chat has it. */
export interface TextWindow {
  /** Gives its text field the focus, as a click does. */
  focus(): Promise<void>
  text(): Promise<string>
  /** When the text last changed and the right Alt key was last released, in milliseconds since the epoch. */
  times(): Promise<{ changed: number; released: number }>
  /** With real keys, so that the program knows that its user went on. */
  clear(): Promise<void>
  fill(text: string): Promise<void>
  close(): Promise<void>
}

const page = (title: string) => `<!doctype html><title>${title}</title>
<style>html, body { height: 100%; margin: 0 } textarea { box-sizing: border-box; width: 100%; height: 100%; padding: 24px; border: 0; outline: 0; resize: none; font: 20px/1.5 sans-serif }</style>
<textarea autofocus spellcheck="false"></textarea>
<script>const times = { changed: 0, released: 0 }
document.querySelector('textarea').addEventListener('input', () => { times.changed = performance.timeOrigin + performance.now() })
document.addEventListener('keyup', ({ code }) => { if (code === 'AltRight') times.released = performance.timeOrigin + performance.now() })</script>`

export async function openTextWindow(
  display: Display,
  title = 'Letter',
  environment: Record<string, string> = {},
): Promise<TextWindow> {
  const profile = mkdtempSync(join(tmpdir(), 'text-window-'))
  const context = await launchChromium(profile, {
    headless: false,
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=data:text/html,${encodeURIComponent(page(title))}`,
      '--ozone-platform=x11',
      '--test-type',
      '--window-size=900,600',
    ],
    env: { ...process.env, ...environment, DISPLAY: display.name },
  })
  context.setDefaultTimeout(PATIENCE_MS)
  const opened = await until('the text window', () => context.pages()[0])
  const field = opened.locator('textarea')
  await field.waitFor()
  const window = await display.findWindow(`^${title}$`)
  const focus = async () => {
    await display.run('xdotool', 'windowactivate', '--sync', window)
    await field.focus()
  }

  return {
    focus,
    text: () => field.inputValue(),
    times: () => opened.evaluate('times'),
    async clear() {
      await focus()
      await display.press('ctrl+a', 'Delete')
      await until('the field to be empty', async () => (await field.inputValue()) === '')
    },
    fill: (text) => field.fill(text),
    async close() {
      await context.close()
      removeFolder(profile)
    },
  }
}
