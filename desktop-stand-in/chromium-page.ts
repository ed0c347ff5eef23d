import { readFileSync } from 'node:fs'
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron'
import type { CDPSession, Page as ChromiumPage } from 'playwright-core'
import { addressHere, addressInBrowser, display, openPage, windowsOnDisplay } from './chromium.ts'
import { findDesktopSound } from './desktop-sound.ts'
import { ShellEvent } from './event.ts'
import { ipcMain } from './ipc.ts'
import type { Page, PageOwner } from './page.ts'
import { type FromPage, type Grant, pageScript, type ToPage } from './page-script.ts'
import { cutToPaintedArea } from './see-through.ts'
import { askForDisplayMedia } from './session.ts'
import type { WebContents } from './web-contents.ts'
import { decode, encode } from './wire.ts'

const CONSOLE_LEVELS = ['debug', 'warning', 'error']

interface Body {
  page: ChromiumPage
  session: CDPSession
  mainFrameId: string
  window?: number
}

/** A window's page in Chromium. After a crash or a close from outside, the next load opens a new one. */
export function makeChromiumPage(owner: PageOwner, options: BrowserWindowConstructorOptions): Page {
  const contents = owner.webContents as Electron.WebContents & WebContents
  const secret = crypto.randomUUID().replaceAll('-', '')
  const settings = {
    binding: `call${secret}`,
    event: `tell${secret}`,
    files: `files${secret}`,
    platform: process.platform,
  }
  const preload = options.webPreferences?.preload
  const isPassive = options.focusable === false

  let body: Promise<Body> | undefined
  let current: Body | undefined
  let isClosed = false
  let isShown = false
  /** Where in the window the person holds it while moving it. */
  let grip = { x: 0, y: 0 }
  let stopCutting = () => {}
  /** A navigation that the main process asked for; all others are the page's own. */
  let isAsked = false
  let steps: Promise<unknown> = Promise.resolve()

  const getBody = () => {
    body ??= open().catch((failure) => {
      body = undefined
      throw failure
    })
    return body
  }

  /** Calls on the window take effect one after the other, also while it is still being opened. */
  const then = (step: (body: Body) => unknown) => {
    steps = steps
      .then(getBody)
      .then((opened) => (isClosed ? undefined : step(opened)))
      .catch((failure) => {
        if (!isClosed && current) process.stderr.write(`[stand-in] ${failure}\n`)
      })
  }

  async function open(): Promise<Body> {
    const { page, window } = await openPage()
    const session = await page.context().newCDPSession(page)
    const { frameTree } = await session.send('Page.getFrameTree')
    const opened = { page, session, window, mainFrameId: frameTree.frame.id }
    if (isClosed) {
      await page.close()
      return opened
    }
    current = opened
    await session.send('Page.enable')
    await session.send('Runtime.enable')
    await session.send('Runtime.addBinding', { name: settings.binding })
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== settings.binding) return
      const message: FromPage = decode(payload)
      void hear(opened, 'url' in message ? { ...message, url: addressHere(message.url) } : message)
    })
    await session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript(settings, preload && readFileSync(preload, 'utf8')),
    })
    session.on('Fetch.requestPaused', (request) => void judgeNavigation(opened, request))
    await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
    followPage(opened)
    if (options.webPreferences?.javascript === false) {
      await session.send('Emulation.setScriptExecutionDisabled', { value: true })
    }
    // A middle grey shows least at the edges of rounded corners, over light and dark.
    if (options.transparent) {
      await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 120, g: 128, b: 150 } })
    }

    if (window && display) {
      windowsOnDisplay.set(window, owner)
      if (options.frame === false || options.titleBarStyle === 'hidden') display.removeFrame(window)
      display.placeWindow(window, owner.getBounds())
      // Earlier, its first document would take the keyboard from whoever types elsewhere.
      if (isShown) page.once('load', () => isShown && current === opened && showNow(page, window, false))
    } else {
      await fitPage(page, owner.getBounds())
    }
    return opened
  }

  function showNow(page: Body['page'], window: number, isActivated: boolean): void {
    if (!display) return
    const { cutWindow, showWindow, keepAbove } = display
    stopCutting()
    if (options.transparent) stopCutting = cutToPaintedArea(page, (rows) => cutWindow(window, rows))
    showWindow(window, { isActivated, isFree: isPassive })
    if (owner.isAlwaysOnTop()) keepAbove(window, true)
    display.raiseWindow(window)
  }

  function followPage(opened: Body): void {
    const { page } = opened
    const forget = () => {
      if (opened.window) windowsOnDisplay.delete(opened.window)
      if (current !== opened) return false
      body = undefined
      current = undefined
      return !isClosed
    }
    page.on('crash', () => {
      if (forget()) contents.loseProcess('crashed')
      page.close().catch(() => {})
    })
    page.on('close', () => {
      if (!forget()) return
      owner.close()
      // The program keeps the window, so it gets its page back for the next time.
      if (!owner.isDestroyed()) contents.reload()
    })
    page.on('framenavigated', (frame) => {
      if (frame === page.mainFrame() && frame.url() !== 'about:blank') contents.noteAddress(addressHere(frame.url()))
    })
    page.on('console', (message) => {
      const { url, lineNumber } = message.location()
      tellConsole(message.type(), message.text(), lineNumber, url)
    })
    page.on('pageerror', (error) => tellConsole('error', `Uncaught ${error.stack ?? error}`, 0, page.url()))
  }

  function tellConsole(type: string, message: string, lineNumber: number, sourceId: string): void {
    const level = CONSOLE_LEVELS.includes(type) ? type : 'info'
    contents.emit('console-message', { level, message, lineNumber, sourceId })
  }

  async function hear({ session }: Body, message: FromPage): Promise<void> {
    switch (message.kind) {
      case 'message':
        return ipcMain.hear(contents.speaker(message.url), message.channel, message.values)
      case 'request': {
        const { id, channel, values, url } = message
        const answer = await ipcMain.answer(contents.speaker(url), channel, values).then(
          (value) => ({ value }),
          (failure: Error) => ({ failure: failure.message }),
        )
        return tell(session, { kind: 'answer', id, ...answer })
      }
      case 'files':
        return tell(session, { kind: 'answer', id: message.id, value: await pathsOfFiles(session, message.count) })
      case 'capture': {
        const { id, audioRequested } = message
        const streams = await askForDisplayMedia()
        const sound = streams.audio && audioRequested ? await findDesktopSound() : undefined
        if (sound)
          await session.send('Browser.setPermission', { permission: { name: 'microphone' }, setting: 'granted' })
        const value: Grant = { video: Boolean(streams.video), sound }
        return tell(session, { kind: 'answer', id, value })
      }
      case 'open':
        contents.openHandler?.({ url: message.target } as Electron.HandlerDetails)
        return
      case 'drag': {
        const { x, y } = owner.getBounds()
        if (message.isStart) grip = { x: message.x - x, y: message.y - y }
        else if (!owner.isMaximized()) owner.setPosition(message.x - grip.x, message.y - grip.y)
        return
      }
      case 'resize':
        if (display && isShown) owner.noteBounds(message.bounds)
    }
  }

  async function pathsOfFiles(session: CDPSession, count: number): Promise<string[]> {
    const paths: string[] = []
    for (let index = 0; index < count; index++) {
      const { result } = await session.send('Runtime.evaluate', { expression: `${settings.files}[${index}]` })
      const info = result.objectId && (await session.send('DOM.getFileInfo', { objectId: result.objectId }))
      paths.push(info ? info.path : '')
    }
    return paths
  }

  async function tell(session: CDPSession, message: ToPage): Promise<void> {
    const expression = `dispatchEvent(new CustomEvent('${settings.event}', { detail: ${JSON.stringify(encode(message))} }))`
    // Screen captures want a person's doing, which the program stands for.
    await session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => {
      // The page has gone, as it may at any time.
    })
  }

  async function judgeNavigation({ session, page, mainFrameId }: Body, paused: PausedRequest): Promise<void> {
    const { requestId, redirectedRequestId, frameId, request } = paused
    if (!isAsked && frameId === mainFrameId) {
      const url = addressHere(request.url)
      const event = Object.assign(new ShellEvent(), { url, isMainFrame: true })
      contents.emit(redirectedRequestId ? 'will-redirect' : 'will-navigate', event, url)
      if (event.defaultPrevented) {
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
        return
      }
      contents.follow(page.waitForEvent('load', { timeout: 0 }))
    }
    await session.send('Fetch.continueRequest', { requestId }).catch(() => {})
  }

  async function navigate(go: (page: ChromiumPage) => Promise<unknown>): Promise<void> {
    await steps
    const { page } = await getBody()
    isAsked = true
    try {
      await go(page)
    } finally {
      isAsked = false
    }
  }

  return {
    load: (url) => navigate((page) => page.goto(addressInBrowser(url), { timeout: 0 })),
    reload: () => navigate((page) => page.goto(addressInBrowser(contents.getURL()), { timeout: 0 })),
    send: (channel, values) => then(({ session }) => tell(session, { kind: 'message', channel, values })),
    run: async (code) => {
      const { session } = await getBody()
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: code,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
    // Not a style element, which the page's own content policy may refuse.
    insertStyle: async (css) => {
      const { page } = await getBody()
      await page.evaluate((text) => {
        const sheet = new CSSStyleSheet()
        sheet.replaceSync(text)
        document.adoptedStyleSheets.push(sheet)
      }, css)
    },
    print: async (options) => {
      const { session } = await getBody()
      const { data } = await session.send('Page.printToPDF', printSettings(options))
      return Buffer.from(data, 'base64')
    },
    show(isActivated) {
      isShown = true
      then(({ page, window }) => {
        if (!window || !display) return
        display.placeWindow(window, owner.getBounds())
        showNow(page, window, isActivated)
        display.placeWindow(window, owner.getBounds())
        if (isActivated && !isPassive) display.focusWindow(window)
      })
    },
    hide() {
      isShown = false
      then(({ window }) => {
        stopCutting()
        if (window) display?.hideWindow(window)
      })
    },
    focus: () => then(({ window }) => window && isShown && display?.focusWindow(window)),
    minimize: () => then(({ window }) => window && display?.minimizeWindow(window)),
    setBounds: (bounds) =>
      then(({ page, window }) => (window ? display?.placeWindow(window, bounds) : fitPage(page, bounds))),
    raise: () => then(({ window }) => window && isShown && display?.raiseWindow(window)),
    keepOnTop: (isOnTop) => then(({ window }) => window && isShown && display?.keepAbove(window, isOnTop)),
    letMouseThrough: (isThrough) => then(({ window }) => window && display?.letMouseThrough(window, isThrough)),
    moveMouse: (x, y) =>
      then(({ session }) =>
        session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }).catch(() => {
          // The page has gone, as it may at any time.
        }),
      ),
    close() {
      isClosed = true
      stopCutting()
      current?.page.close().catch(() => {})
    },
  }
}

interface PausedRequest {
  requestId: string
  redirectedRequestId?: string
  frameId: string
  request: { url: string }
}

const fitPage = (page: ChromiumPage, { width, height }: Rectangle) =>
  page.setViewportSize({ width: Math.round(width), height: Math.round(height) })

/** An A4 page where the document names no size of its own. All lengths count in inches. */
function printSettings({ pageSize: _, margins = {}, ...options }: Electron.PrintToPDFOptions) {
  const { top: marginTop, bottom: marginBottom, left: marginLeft, right: marginRight } = margins
  return { ...options, paperWidth: 8.27, paperHeight: 11.69, marginTop, marginBottom, marginLeft, marginRight }
}
