import { accessSync, constants, utimesSync } from 'node:fs'
import { resolve } from 'node:path'
import { app, Menu } from 'electron'
import { causeOf } from '../shared/errors.ts'
import { bootstrap } from './app/bootstrap.ts'
import { applyAppIdentity } from './app/identity.ts'
import { findDeepLink, PROTOCOL } from './app/protocol.ts'
import { startAgainOnX11 } from './app/x11-start.ts'
import { closeDataFolder } from './system/data-folder.ts'
import { getLogger, initLoggerService, writeLogLine } from './system/logger.ts'
import { AUTOSTART_ARG, getIsQuitting } from './system/run-state.ts'
import { isUpdateDialogPreviewRequested, runUpdateDialogPreview } from './updates/update-dialog-preview.ts'
import { firstWindowShown, showMainWindow } from './windows/main-window.ts'
import { limitPages } from './windows/session-policy.ts'

const SECOND_INSTANCE_RAISE_MS = 500

applyAppIdentity(app)
closeDataFolder(app.getPath('userData'))
initLoggerService()
app.disableHardwareAcceleration()
app.commandLine.appendSwitch('disable-gpu')
// A recording that another device made and that was played here would stay in it after its deletion.
app.commandLine.appendSwitch('disable-http-cache')
if (process.platform === 'linux') {
  // Without it captions of what the computer plays get a live track of pure silence.
  app.commandLine.appendSwitch('enable-features', 'PulseaudioLoopbackForScreenShare')
  chooseKeyring()
}
// Otherwise Electron makes one of its own first.
Menu.setApplicationMenu(null)

const log = getLogger('deep-link')
const isPreview = isUpdateDialogPreviewRequested()

keepRunningAfterExceptions()
if (startAgainOnX11()) {
  app.exit(0)
} else {
  start()
}

function start() {
  if (isPreview || app.requestSingleInstanceLock() || !isDataFolderWritable()) {
    followShell()
    if (!isPreview) void firstWindowShown().then(registerProtocol)
    return
  }
  log.info('Another instance is already running. Existing window focused.')
  app.exit(0)
}

/** Else nobody gets the lock, and whoever starts the program must read why it fails. */
function isDataFolderWritable(): boolean {
  const folder = app.getPath('userData')
  try {
    accessSync(folder, constants.W_OK)
    // A disk that Linux stopped writing to after an error still counts as writable.
    if (process.platform === 'linux') utimesSync(folder, new Date(), new Date())
    return true
  } catch {
    return false
  }
}

/** The shell knows it on the large desktops only. KDE's own is another. */
function chooseKeyring() {
  const isChosen =
    app.commandLine.getSwitchValue('password-store') || /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? '')
  if (!isChosen) app.commandLine.appendSwitch('password-store', 'gnome-libsecret')
}

function keepRunningAfterExceptions() {
  // A console that was closed must not end the program.
  process.stdout.on('error', () => {})
  process.stderr.on('error', () => {})
  const report = (thrown: unknown) => {
    if (!causeOf(thrown).includes('EPIPE')) writeLogLine('error', 'Uncaught:', [thrown])
  }
  process.on('uncaughtException', report)
  // Plain Node hands these to the former, the shell's only warns on the console.
  process.on('unhandledRejection', report)
}

/** An unpackaged program is started by the shell's own runner, which needs to be told the folder. */
function registerProtocol() {
  if (process.platform === 'linux') {
    void import('./app/desktop-entry.ts').then(({ openLinksFromDesktop }) => openLinksFromDesktop())
    return
  }
  if (!process.defaultApp) {
    app.setAsDefaultProtocolClient(PROTOCOL)
    return
  }
  const folder = process.argv[1]
  if (folder) app.setAsDefaultProtocolClient(PROTOCOL, process.execPath, [resolve(folder)])
}

function followShell() {
  const started = app.whenReady().then(() => {
    limitPages()
    return isPreview ? previewUpdateDialogs() : bootstrap()
  })
  // A Mac hands over the link that opens the program before there is an account to sign in to.
  const follow = async (link: string) => {
    await started
    const { handleDeepLink } = await import('./app/deep-link.ts')
    await handleDeepLink(link)
  }
  app.on('second-instance', (_event, args) => {
    if (getIsQuitting()) {
      // Somebody wants the program again while it is still ending.
      app.relaunch({ args: process.argv.slice(1).filter((value) => value !== AUTOSTART_ARG) })
      return
    }
    // By the system at login, after somebody who was quicker.
    if (args.includes(AUTOSTART_ARG)) return
    raise(showMainWindow())
    const link = findDeepLink(args)
    if (link) void follow(link)
  })
  app.on('open-url', (event, link) => {
    event.preventDefault()
    void follow(link)
  })
  app.on('activate', () => showMainWindow())
  // Without a listener the shell would quit: the program lives on in the tray.
  app.on('window-all-closed', () => {})
}

function raise(window: ReturnType<typeof showMainWindow>) {
  if (!window) return
  window.setAlwaysOnTop(true)
  setTimeout(() => {
    if (!window.isDestroyed()) window.setAlwaysOnTop(false)
  }, SECOND_INSTANCE_RAISE_MS)
}

async function previewUpdateDialogs() {
  try {
    await runUpdateDialogPreview()
    app.quit()
  } catch (thrown) {
    writeLogLine('error', 'Update dialog preview failed:', [thrown])
    app.exit(1)
  }
}
