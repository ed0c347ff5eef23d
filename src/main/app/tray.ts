import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { app, Menu, nativeImage, Tray } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { getAppIconPath } from '../system/paths.ts'
import { onTrayAsked, setIsQuitting } from '../system/run-state.ts'
import { askX11Display } from '../system/x11/display.ts'
import { firstWindowShown, showMainWindow } from '../windows/main-window.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

const log = getLogger('TrayManager')
/** Held here, because a tray that nothing refers to is collected and its icon vanishes. */
let tray: Tray | undefined

export function createTray(): void {
  // A Mac draws such a picture in the menu bar's own colour.
  const iconPath = getAppIconPath(process.platform === 'darwin' ? 'iconTemplate.png' : undefined)
  const icon = iconPath ? nativeImage.createFromPath(iconPath) : nativeImage.createEmpty()
  try {
    tray = new Tray(icon)
  } catch (thrown) {
    onTrayAsked(async () => false)
    log.info(`There is no tray: ${causeOf(thrown)}`)
    return
  }
  tray.setToolTip('Vyra Zared')
  labelTray()
  // Linux tells of no double clicks.
  if (process.platform === 'linux') tray.on('click', () => showMainWindow())
  else tray.on('double-click', () => showMainWindow())
  log.info('Tray created')
  if (process.platform === 'linux') followLinuxTray()
}

/** There an icon is made also where the desktop has no place for it, as GNOME without its extension. */
function followLinuxTray(): void {
  let wasThere = firstWindowShown().then(isTrayThere)
  onTrayAsked(async () => {
    const before = await wasThere
    wasThere = isTrayThere()
    const isThere = await wasThere
    // An icon that found no place looks for none later.
    if (isThere && !before) {
      tray?.destroy()
      createTray()
    }
    return isThere
  })
}

const run = promisify(execFile)
const TRAY_SERVICE = ['/', 'org.freedesktop.DBus.NameHasOwner', 'string:org.kde.StatusNotifierWatcher']

async function isTrayThere(): Promise<boolean> {
  if (askX11Display()?.ownerOf('_NET_SYSTEM_TRAY_S0')) return true
  return run('dbus-send', ['--session', '--print-reply', '--dest=org.freedesktop.DBus', ...TRAY_SERVICE]).then(
    ({ stdout }) => stdout.includes('true'),
    () => false,
  )
}

/** Again after each change of the language. */
export function labelTray(): void {
  const t = getPopupTranslator()
  tray?.setContextMenu(
    Menu.buildFromTemplate([
      { label: t('shell.tray.show'), click: () => showMainWindow() },
      { type: 'separator' },
      { label: t('shell.tray.quit'), click: quit },
    ]),
  )
}

function quit() {
  setIsQuitting(true)
  app.quit()
}
