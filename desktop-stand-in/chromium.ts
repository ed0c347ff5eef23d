import { fork } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { app } from './app.ts'
import { launchChromium } from './launch-chromium.ts'
import type { PageOwner } from './page.ts'

type Display = typeof import('./x-display.ts')

/** Only where there is an X display are windows more than pages. */
export const display: Display | undefined =
  process.env.DISPLAY && process.platform !== 'win32' ? await import('./x-display.ts') : undefined

/** Started by whoever runs the program as a Windows program on Linux, where this process can't start one. */
const browserOutside = process.env.STAND_IN_BROWSER

/** The browser outside knows no drives: what it calls "/" is one of them here. */
const OUTSIDE_DRIVE = 'file:///Z:/'
export const addressInBrowser = (url: string) => (browserOutside ? url.replace(OUTSIDE_DRIVE, 'file:///') : url)
export const addressHere = (url: string) => (browserOutside ? url.replace(/^file:\/\/\//, OUTSIDE_DRIVE) : url)

let browser: Promise<{ context: BrowserContext; opener: Page }> | undefined

/** One Chromium serves all windows. After it was lost, the next window starts a new one. */
export function startChromium() {
  browser ??= launchGuarded().catch((failure) => {
    browser = undefined
    throw failure
  })
  return browser
}

const FIRST_WINDOWS_MS = 5000

async function launchGuarded() {
  const guard = display && fork(join(import.meta.dirname, 'x-window-guard.ts'), [app.getName()], { execArgv: [] })
  guard?.unref()
  guard?.channel?.unref()
  try {
    return await withoutTakingFocus(launch)
  } finally {
    // The windows that a program opens at its start follow at once.
    setTimeout(() => guard?.kill(), FIRST_WINDOWS_MS).unref()
  }
}

const END_PATIENCE_MS = 20_000

/** Killed, it would lose what pages have just stored. Nothing is answered where none runs. */
export function endChromium(): Promise<unknown> | undefined {
  const ended = browser?.then(({ context }) => context.close()).catch(() => {})
  return ended && Promise.race([ended, new Promise((resolve) => setTimeout(resolve, END_PATIENCE_MS))])
}

/** What a browser offers its user has no place in a program's windows. */
function setPreferences(profile: string): void {
  const path = join(profile, 'Default/Preferences')
  if (existsSync(path)) return
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify({ translate: { enabled: false }, credentials_enable_service: false }))
}

async function launch() {
  const context = browserOutside ? await joinBrowser(browserOutside) : await launchBrowser()
  context.once('close', () => {
    browser = undefined
  })
  // The program knows no time limits for its pages.
  context.setDefaultTimeout(0)
  const opener = context.pages()[0] ?? (await context.newPage())
  if (display) display.hideWindow(await windowOf(opener, display))
  return { context, opener }
}

async function joinBrowser(address: string): Promise<BrowserContext> {
  const [context] = (await chromium.connectOverCDP(address, { timeout: 0 })).contexts()
  if (!context) throw new Error(`The browser at ${address} has no window`)
  return context
}

async function launchBrowser(): Promise<BrowserContext> {
  const debuggingPort = process.env.STAND_IN_DEBUGGING_PORT
  // Beside a running program only one that doesn't claim to be the only one gets here, and Chromium shares no profile.
  const isAlone = app.hasSingleInstanceLock()
  const profile = isAlone ? join(app.getPath('userData'), 'Chromium') : mkdtempSync(join(tmpdir(), 'chromium-'))
  if (!isAlone) process.once('exit', () => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }))
  setPreferences(profile)
  return launchChromium(profile, {
    headless: !display,
    // As the program is told.
    colorScheme: 'light',
    // Without Chromium's own "controlled by software" bar and frame.
    ignoreDefaultArgs: ['--enable-automation', '--hide-scrollbars'],
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      // Windows that an app window opens have no address bar and leave their frame to the window manager.
      ...(display
        ? ['--app=data:text/html,', '--ozone-platform=x11', '--window-size=1,1', `--class=${app.getName()}`]
        : []),
      // The program's pages are files, and load their scripts as modules.
      '--allow-file-access-from-files',
      '--autoplay-policy=no-user-gesture-required',
      // Electron's "disable-http-cache" under another name.
      '--disk-cache-size=1',
      // The program answers for its own pages, so that nobody is asked.
      '--auto-accept-camera-and-microphone-capture',
      '--auto-accept-this-tab-capture',
      '--auto-select-screen-capture-source',
      ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
    ],
  })
}

/** A minute. */
const WINDOW_TRIES = 12_000

async function windowOf(page: Page, { findWindow }: Display): Promise<number> {
  const title = `window-${crypto.randomUUID()}`
  await page.evaluate((text) => {
    document.title = text
  }, title)
  for (let tries = 0; tries < WINDOW_TRIES; tries++) {
    const window = findWindow(title)
    if (window) return window
    await new Promise((resolve) => setTimeout(resolve, 5))
  }
  throw new Error('The new window never appeared on the display')
}

/** Which windows of the display are the program's. */
export const windowsOnDisplay = new Map<number, PageOwner>()

let lastOpening: Promise<unknown> = Promise.resolve()
let openings = 0

/** While a window is made, the keyboard's place says nothing about what the person does. */
export const isFocusSettled = () => openings === 0

/** Chromium's new windows would take the keyboard from whoever is typing. */
async function withoutTakingFocus<Result>(step: () => Promise<Result>): Promise<Result> {
  if (!display) return step()
  const { watchNewWindows, focusedWindow, focusWindow, classOf } = display
  const freeNewWindows = watchNewWindows(app.getName())
  const focused = focusedWindow()
  const guard = () => {
    freeNewWindows()
    // A busy moment may have let one through.
    const now = focusedWindow()
    if (now !== focused && focused > 1 && !windowsOnDisplay.has(now) && classOf(now) === app.getName()) {
      focusWindow(focused)
    }
  }
  openings += 1
  const timer = setInterval(guard, 1)
  try {
    return await step()
  } finally {
    clearInterval(timer)
    guard()
    openings -= 1
  }
}

/** A new, hidden window, and its number on the X display if there is one. */
export async function openPage(): Promise<{ page: Page; window?: number }> {
  // One after the other, so that each knows its own page.
  const opening = lastOpening.then(() => withoutTakingFocus(openNext))
  lastOpening = opening.catch(() => {})
  return opening
}

async function openNext(): Promise<{ page: Page; window?: number }> {
  const { context, opener } = await startChromium()
  if (!display) return { page: await context.newPage() }
  const [page] = await Promise.all([
    context.waitForEvent('page'),
    opener.evaluate(() => {
      globalThis.open('about:blank', '_blank', 'noopener,popup,width=100,height=100')
    }),
  ])
  const window = await windowOf(page, display)
  display.hideWindow(window)
  return { page, window }
}
