import { app, Menu, nativeImage, Tray } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { getAppIconPath } from '../system/paths.ts'
import { setHasTray, setIsQuitting } from '../system/run-state.ts'
import { showMainWindow } from '../windows/main-window.ts'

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
  tray.setContextMenu(
    Menu.buildFromTemplate([
      { label: '표시', click: () => showMainWindow() },
      { type: 'separator' },
      { label: '종료', click: quit },
    ]),
  )
  tray.on('double-click', () => showMainWindow())
  log.info('Tray created')
}

function quit() {
  setIsQuitting(true)
  app.quit()
}
