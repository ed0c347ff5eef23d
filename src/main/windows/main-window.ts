import { setTimeout as pause } from 'node:timers/promises'
import { app, BrowserWindow, Menu, nativeTheme, screen, session } from 'electron'
import { WINDOW_SIZE } from '../../shared/constants.ts'
import { resolvePopupThemeKey } from '../../shared/theme/popup-theme.ts'
import { RAW } from '../../shared/theme/tokens.ts'
import { firstRequest, listen } from '../ipc/handle.ts'
import { getMainWindow, setMainWindow } from '../ipc/main-window-reference.ts'
import { bridgeScriptPath, loadWindowPage } from '../ipc/window-pages.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getAppIconPath } from '../system/paths.ts'
import { getIsQuitting, hasTray, launchedAtLogin, setIsQuitting } from '../system/run-state.ts'
import { askX11Display } from '../system/x11/display.ts'
import { installApplicationMenu } from './application-menu.ts'
import { hideWindow } from './hide-window.ts'
import { recoverPopupRenderer } from './popup-window-factory.ts'
import { followDisplays, keepInSight } from './screen-geometry.ts'
import { hardenWindowContents } from './web-contents-hardening.ts'

/** A new window stays above all others this long, so that it isn't lost behind them. */
const REVEAL_MS = 1000

/** At first its page is empty: it draws what it has to ask for. */
const FILLING_MS = 200
/** A window that takes longer keeps nothing else waiting. */
const LONGEST_OPENING_MS = 3000

const log = getLogger('WindowManager')
let openedOnce = false
/** Whether somebody asked for the window before it could be opened. */
let isAwaited = false
const found = Promise.withResolvers<void>()
const shown = Promise.withResolvers<void>()

/** The way to the page leads through this process several times: whatever else it does then holds that up. */
export const firstPageFound = () => inTime(found.promise)
/** Has its scripts, which lie on that way as well, and needs nothing more to be drawn. */
export const firstPageAsks = () => inTime(firstRequest)
/** For what keeps processors busy at the start, and is needed only later. */
export const firstWindowShown = () => inTime(shown.promise)

const inTime = (event: Promise<void>) => Promise.race([event, pause(LONGEST_OPENING_MS, undefined, { ref: false })])

/** The first one is only opened by `openFirstWindow`. */
export function createMainWindow(): BrowserWindow {
  const quiet = launchedAtLogin()
  const window = new BrowserWindow(windowOptions())
  setMainWindow(window)
  window.setSkipTaskbar(false)
  window.removeMenu()
  installApplicationMenu(Menu, process.platform)

  window.once('ready-to-show', () => {
    setTimeout(shown.resolve, FILLING_MS)
    if (quiet) {
      window.showInactive()
      log.info('Main window shown without focus (launched at login)')
      return
    }
    bringForward(window)
    window.flashFrame(true)
    log.info('Main window shown')
  })
  window.on('close', (event) => handleClose(event, window))
  window.on('closed', () => {
    if (getMainWindow() === window) setMainWindow(null)
  })
  window.webContents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
    log.info(`[Renderer] [${level}] ${message} (${sourceId}:${lineNumber})`),
  )
  window.webContents.on('render-process-gone', (_event, { reason, exitCode }) => {
    log.error(`Main window renderer process gone: ${reason} (exitCode=${exitCode})`)
    // Its title bar has gone with it, so that a visible window would stay blank and in the way.
    setImmediate(() => recoverPopupRenderer(window, 'main-window', reason))
  })
  followButtons(window)
  followMonitors(window)
  keepDrafts(window)
  hardenWindowContents(window)
  window.webContents.once('did-navigate', () => found.resolve())
  loadWindowPage(window, 'index.html')
  if (openedOnce) open(window)
  log.info('Main window created')
  return window
}

/** Its page is on the way before the settings are read, which the window is opened with. */
export function openFirstWindow(): void {
  openedOnce = true
  const window = getMainWindow()
  if (window) open(window)
  if (isAwaited) showMainWindow()
}

function open(window: BrowserWindow) {
  window.setBounds(fittingSize(configGet('mainWindowSize') ?? WINDOW_SIZE.MAIN))
  window.center()
  // Until the page is there: it must not flash dark in a light theme.
  const background = RAW[resolvePopupThemeKey(configGet('theme'), nativeTheme.shouldUseDarkColors)].bg.app
  window.setBackgroundColor(background)
  askX11Display()?.fill(window.getNativeWindowHandle().readUInt32LE(0), background)
  if (launchedAtLogin()) {
    // To maximise a hidden window shows it, still empty, and gives it the keyboard.
    window.once('focus', () => followSize(window))
    return
  }
  followSize(window)
  bringForward(window)
  window.setAlwaysOnTop(true)
  const timer = setTimeout(() => window.setAlwaysOnTop(false), REVEAL_MS)
  window.on('closed', () => clearTimeout(timer))
}

function fittingSize({ width, height }: { width: number; height: number }) {
  const workArea = screen.getPrimaryDisplay().workAreaSize
  return { width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) }
}

/** Brings the window up, anew when it was lost. Before start-up has opened it, and at the end, there is none to show. */
export function showMainWindow(): BrowserWindow | null {
  let window = getMainWindow()
  if (!openedOnce) {
    // Now it would be white, whatever the theme, and of another size. At login it comes without the focus.
    isAwaited = true
    return null
  }
  if (!window || window.isDestroyed()) {
    if (getIsQuitting()) return null
    window = createMainWindow()
  } else if (window.webContents.isCrashed()) {
    window.webContents.reload()
  }
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
  return window
}

function windowOptions() {
  // Enlarged for weak eyes, a laptop's screen is smaller than that.
  const least = fittingSize({ width: 800, height: 600 })
  return {
    ...fittingSize(WINDOW_SIZE.MAIN),
    minWidth: least.width,
    minHeight: least.height,
    title: 'Vyra Zared',
    show: false,
    ...(process.platform === 'darwin'
      ? { titleBarStyle: 'hiddenInset', trafficLightPosition: { x: 16, y: 13 } }
      : { frame: false }),
    // Elsewhere the executable's own.
    ...(process.platform === 'linux' && { icon: getAppIconPath() }),
    roundedCorners: true,
    autoHideMenuBar: true,
    webPreferences: {
      preload: bridgeScriptPath('main-window'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: false,
    },
  } satisfies Electron.BrowserWindowConstructorOptions
}

/** From its first picture on, which is there before the services. */
function followButtons(window: BrowserWindow) {
  const deafen = [
    listen('window:minimize', () => window.minimize()),
    listen('window:maximize', () => (window.isMaximized() ? window.unmaximize() : window.maximize())),
    listen('window:close', () => window.close()),
  ]
  window.on('closed', () => {
    for (const end of deafen) end()
  })
}

/** Until then the system moves it too. */
const PLACE_SETTLES_MS = 200

/** Systems move windows off a monitor that goes, but no hidden ones, and leave their buttons outside of a smaller one. */
function followMonitors(window: BrowserWindow) {
  let isDue = false
  const fit = () => {
    if (!isDue || window.isMaximized() || window.isMinimized() || window.isFullScreen()) return
    isDue = false
    keepInSight(window)
  }
  let timer: NodeJS.Timeout | undefined
  const fitSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(fit, PLACE_SETTLES_MS)
  }
  const leaveDisplays = followDisplays(() => {
    isDue = true
    fitSoon()
  })
  window.on('restore', fitSoon)
  window.on('unmaximize', fitSoon)
  window.on('closed', () => {
    leaveDisplays()
    clearTimeout(timer)
  })
}

/** Not at each step of a drag. */
const SIZE_SETTLES_MS = 500

function followSize(window: BrowserWindow) {
  if (configGet('mainWindowSize')?.isMaximized) window.maximize()
  let timer: NodeJS.Timeout | undefined
  const keep = () => {
    if (window.isDestroyed() || window.isMinimized()) return
    const { width, height } = window.getNormalBounds()
    const size = { width, height, isMaximized: window.isMaximized() }
    if (JSON.stringify(size) !== JSON.stringify(configGet('mainWindowSize'))) configSet('mainWindowSize', size)
  }
  const keepSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(keep, SIZE_SETTLES_MS)
  }
  window.on('resize', keepSoon)
  window.on('maximize', keepSoon)
  window.on('unmaximize', keepSoon)
  // Whoever quits at once doesn't wait for that.
  window.on('close', keep)
  window.on('closed', () => clearTimeout(timer))
}

/** When the page has saved what was typed. */
const DRAFTS_SETTLE_MS = 1000

/** Chromium takes up to a minute to write them down: after a crash notes were missing, and old drafts came back. */
function keepDrafts({ webContents }: BrowserWindow) {
  let timer: NodeJS.Timeout | undefined
  webContents.on('before-input-event', () => {
    clearTimeout(timer)
    timer = setTimeout(() => session.defaultSession.flushStorageData(), DRAFTS_SETTLE_MS)
    timer.unref()
  })
}

function bringForward(window: BrowserWindow) {
  window.show()
  // It would end a maximised state too.
  if (window.isMinimized()) window.restore()
  window.focus()
}

/** A Mac would leave a black screen in the place of one that fills it. */
function hideToTray(window: BrowserWindow) {
  if (process.platform !== 'darwin' || !window.isFullScreen()) {
    hideWindow(window)
    return
  }
  window.once('leave-full-screen', () => window.hide())
  window.setFullScreen(false)
}

function handleClose(event: { preventDefault(): void }, window: BrowserWindow) {
  if (getIsQuitting()) return
  if (configGet('closeToTray')) {
    event.preventDefault()
    void hasTray().then((isThere) => {
      if (window.isDestroyed()) return
      if (isThere) hideToTray(window)
      else window.minimize()
      log.info(isThere ? 'Main window hidden to tray' : 'Main window minimized, as there is no tray')
    })
    return
  }
  setIsQuitting(true)
  log.info('Main window closed with closeToTray=false — quitting')
  app.quit()
}
