import { BrowserWindow, type BrowserWindowConstructorOptions, nativeTheme } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { buildPopupThemeCss, resolvePopupThemeKey } from '../../shared/theme/popup-theme.ts'
import { RAW } from '../../shared/theme/tokens.ts'
import { canSendToWindow } from '../ipc/broadcast.ts'
import { bridgeScriptPath, loadWindowPage } from '../ipc/window-pages.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { acceptMousePresses } from '../system/win32/mouse-presses.ts'
import { askX11Display } from '../system/x11/display.ts'
import { flushPopupMessages, holdPopupMessages } from './popup-messages.ts'
import { hardenWindowContents } from './web-contents-hardening.ts'

export interface PopupWindowSpec {
  /** Chooses the page and tags its lines in the log. */
  name: PopupName
  bounds: { width: number; height: number; x?: number; y?: number }
  transparent?: boolean
  focusable?: boolean
  backgroundThrottling?: boolean
  beforeLoad?: (window: BrowserWindow) => void
  onClosed: () => void
}

type PopupName =
  | 'recording-tip'
  | 'result-popup'
  | 'history-popup'
  | 'command-popup'
  | 'caption-overlay'
  | 'suggestion-overlay'
  | 'screen-ocr'

type TopmostLevel = Parameters<BrowserWindow['setAlwaysOnTop']>[1]

/**
 * The default puts a window right behind the taskbar of Windows, which is on top only while no program fills the screen.
 */
const ABOVE_TASKBAR: TopmostLevel = 'pop-up-menu'

/** A page that crashes again within this time would only go on crashing. */
const POPUP_RENDERER_RELOAD_INTERVAL_MS = 30_000
/** Systems short of memory, as beside a language model, kill pages first. */
const WAYS_TO_BE_LOST = ['crashed', 'oom', 'abnormal-exit', 'killed', 'memory-eviction']

const isMac = process.platform === 'darwin'

const log = getLogger('PopupWindow')
const livePopups = new Set<BrowserWindow>()
const lastPopupReloadAt = new WeakMap<BrowserWindow, number>()

/** Without one, all that is transparent is black. */
const hasCompositor = () => askX11Display()?.ownerOf('_NET_WM_CM_S0') !== 0
const panelColour = () => RAW[resolvePopupThemeKey(configGet('theme'), nativeTheme.shouldUseDarkColors)].bg.card

function buildPopupWindowOptions(
  spec: Pick<PopupWindowSpec, 'bounds' | 'transparent' | 'focusable' | 'backgroundThrottling'>,
  bridgeScript: string,
): BrowserWindowConstructorOptions {
  return {
    ...spec.bounds,
    show: false,
    frame: false,
    ...((spec.transparent ?? hasCompositor()) ? { transparent: true } : { backgroundColor: panelColour() }),
    resizable: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    focusable: spec.focusable ?? false,
    // On a Mac a click on any other kind brings the whole program to the front, and the shadow of what was drawn
    // before would stay.
    ...(isMac && { type: 'panel', hasShadow: false }),
    webPreferences: {
      preload: bridgeScript,
      sandbox: false,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: spec.backgroundThrottling ?? false,
    },
  }
}

/** The one way in which popups are made. The window comes back hidden, with its page loading. */
export function createPopupWindow(spec: PopupWindowSpec): BrowserWindow {
  const window = new BrowserWindow(buildPopupWindowOptions(spec, bridgeScriptPath('popup')))
  livePopups.add(window)
  if (!spec.focusable) acceptMousePresses(window)
  // Else a Mac hides it while another program fills the screen.
  if (isMac) window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
  window.once('closed', () => {
    livePopups.delete(window)
    spec.onClosed()
  })
  hardenWindowContents(window)
  spec.beforeLoad?.(window)
  attachPopupLifecycle(window, spec.name)
  loadWindowPage(window, `popups/${spec.name}/index.html`)
  return window
}

function attachPopupLifecycle(window: BrowserWindow, name: string): void {
  hookPopupDiagnostics(window, name)
  window.webContents.on('did-start-loading', () => holdPopupMessages(window))
  window.webContents.on('did-finish-load', () => {
    injectPopupTheme(window)
    flushPopupMessages(window)
  })
}

/** Popup pages have no log of their own: without these lines a broken one would leave no trace. */
function hookPopupDiagnostics(window: BrowserWindow, name: string): void {
  const { webContents } = window
  webContents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
    log.info(`[${name}] [Renderer] [${level}] ${message} (${sourceId}:${lineNumber})`),
  )
  webContents.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL) =>
    log.error(`[${name}] renderer load failed [${errorCode}] ${errorDescription} (${validatedURL})`),
  )
  webContents.on('render-process-gone', (_event, { reason, exitCode }) => {
    log.error(`[${name}] renderer process gone: ${reason} (exitCode=${exitCode})`)
    holdPopupMessages(window)
    // The shell is still clearing the lost page away.
    setImmediate(() => recoverPopupRenderer(window, name, reason))
  })
}

/** The window outlives its page, so its owner would never make it anew and it would stay blank. */
export function recoverPopupRenderer(window: BrowserWindow, name: string, reason: string, now = steadyNow()): boolean {
  holdPopupMessages(window)
  if (!WAYS_TO_BE_LOST.includes(reason) || !canSendToWindow(window)) return false
  const previous = lastPopupReloadAt.get(window)
  if (previous !== undefined && now - previous < POPUP_RENDERER_RELOAD_INTERVAL_MS) {
    log.warn(`[${name}] renderer crashed again within ${POPUP_RENDERER_RELOAD_INTERVAL_MS}ms — not reloading`)
    return false
  }
  lastPopupReloadAt.set(window, now)
  window.webContents.reload()
  log.info(`[${name}] renderer reloaded after ${reason}`)
  return true
}

/** Gives the page its colours and its language; a later sheet wins over the earlier ones. */
function injectPopupTheme({ webContents }: BrowserWindow): void {
  const css = buildPopupThemeCss(configGet('theme'), nativeTheme.shouldUseDarkColors, process.platform)
  webContents.insertCSS(css).catch((failure) => log.warn('팝업 테마 CSS 주입 실패', failure))

  const language = JSON.stringify(configGet('language'))
  webContents
    .executeJavaScript(`document.documentElement.lang = ${language}`)
    .catch((failure) => log.warn('팝업 lang 설정 실패', failure))
}

/** After a change of the theme, the language or the system's appearance. */
export function reapplyThemeToAllPopups(): void {
  for (const window of livePopups) if (canSendToWindow(window)) injectPopupTheme(window)
}

/**
 * Shows a popup without taking the focus. A window that was hidden can come back below the others and
 * unpainted, so its place and its picture are renewed on every call.
 */
export function presentPopup(window: BrowserWindow, level?: TopmostLevel): void {
  if (!window.isVisible()) window.showInactive()
  try {
    const raised = level ?? (process.platform === 'win32' ? ABOVE_TASKBAR : undefined)
    if (raised) window.setAlwaysOnTop(true, raised)
    else window.setAlwaysOnTop(true)
    window.moveTop()
    window.webContents.invalidate()
  } catch (thrown) {
    log.warn(`Popup present adjustment failed: ${causeOf(thrown)}`)
  }
}
