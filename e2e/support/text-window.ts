import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { chromiumPath } from '../../desktop-stand-in/chromium-path.ts'
import { type Display, until } from './display.ts'

/** Another program's window with one big text field, as a letter or a chat has it. */
export interface TextWindow {
  /** Gives its text field the focus, as a click does. */
  focus(): Promise<void>
  text(): Promise<string>
  /** The times, in milliseconds since the epoch, at which the text changed. */
  changes(): Promise<number[]>
  clear(): Promise<void>
  close(): Promise<void>
}

const page = (title: string) => `<!doctype html><title>${title}</title>
<style>html, body { height: 100%; margin: 0 } textarea { box-sizing: border-box; width: 100%; height: 100%; padding: 24px; border: 0; outline: 0; resize: none; font: 20px/1.5 sans-serif }</style>
<textarea autofocus spellcheck="false"></textarea>
<script>const changes = []; document.querySelector('textarea').addEventListener('input', () => changes.push(Date.now()))</script>`

export async function openTextWindow(display: Display, title = 'Letter'): Promise<TextWindow> {
  const profile = mkdtempSync(join(tmpdir(), 'text-window-'))
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: chromiumPath(),
    headless: false,
    viewport: null,
    ignoreDefaultArgs: ['--enable-automation'],
    chromiumSandbox: process.getuid?.() !== 0,
    args: [
      `--app=data:text/html,${encodeURIComponent(page(title))}`,
      '--ozone-platform=x11',
      '--test-type',
      '--window-size=900,600',
    ],
    env: { ...process.env, DISPLAY: display.name },
  })
  const opened = await until('the text window', () => context.pages()[0])
  const field = opened.locator('textarea')
  await field.waitFor()
  const [window = ''] = (
    await display.run('xdotool', 'search', '--sync', '--onlyvisible', '--name', `^${title}$`)
  ).split('\n')

  return {
    async focus() {
      await display.run('xdotool', 'windowactivate', '--sync', window)
      await field.focus()
    },
    text: () => field.inputValue(),
    changes: () => opened.evaluate('changes') as Promise<number[]>,
    clear: async () => {
      await field.fill('')
      await opened.evaluate('changes.length = 0')
    },
    async close() {
      await context.close()
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
