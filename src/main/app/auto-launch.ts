import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { AUTOSTART_ARG } from '../system/run-state.ts'

const log = getLogger('AutoLaunchService')

/**
 * Windows joins them to one command line as they are, which a space in a path would cut, and reports a registration only
 * when it is asked with the same.
 */
function loginItem() {
  const isWindows = process.platform === 'win32'
  const folder = isWindows ? `"${app.getAppPath()}"` : app.getAppPath()
  return {
    ...(isWindows && { path: `"${process.execPath}"` }),
    args: app.isPackaged ? [AUTOSTART_ARG] : [folder, AUTOSTART_ARG],
  }
}

class AutoLaunchService {
  isEnabled(): boolean {
    return app.getLoginItemSettings(loginItem()).openAtLogin
  }

  setEnabled(enabled: boolean): void {
    try {
      app.setLoginItemSettings({ openAtLogin: enabled, ...loginItem() })
      configSet('autoLaunch', enabled)
      log.info(`Auto launch ${enabled ? 'enabled' : 'disabled'}`)
    } catch (thrown) {
      log.error(`Failed to set auto launch: ${causeOf(thrown)}`)
    }
  }

  syncWithConfig(): void {
    const wanted = configGet('autoLaunch')
    const registered = this.isEnabled()
    if (wanted === registered) return
    log.info(`Syncing auto launch: config=${wanted}, os=${registered} → setting to ${wanted}`)
    this.setEnabled(wanted)
  }
}

let service: AutoLaunchService | undefined
export function getAutoLaunchService(): AutoLaunchService {
  service ??= new AutoLaunchService()
  return service
}
