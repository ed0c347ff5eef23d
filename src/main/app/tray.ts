import { app, Menu, nativeImage, Tray } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { getAppIconPath } from '../system/paths.ts'
import { setHasTray, setIsQuitting } from '../system/run-state.ts'
import { showMainWindow } from '../windows/main-window.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

const log = getLogger('TrayManager')
/** Held here, because a tray that nothing refers to is collected and its icon vanishes. */
let tray: Tray | undefined

export function createTray(): void {
  const iconPath = getAppIconPath()
  const icon = iconPath ? nativeImage.createFromPath(iconPath) : nativeImage.createEmpty()
  // The menu bar of macOS shows an image in its full size.
  try {
    tray = new Tray(process.platform === 'darwin' ? icon.resize({ height: 18 }) : icon)
  } catch (thrown) {
    setHasTray(false)
    log.info(`There is no tray: ${causeOf(thrown)}`)
    return
  }
  tray.setToolTip('Vyra Zared')
  labelTray()
  tray.on('double-click', () => showMainWindow())
  log.info('Tray created')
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
