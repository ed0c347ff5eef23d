import { causeOf } from '../../shared/errors.ts'
import type { ConfigKey } from '../../shared/settings/config.ts'
import { onConfigChanged } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { reapplyThemeToAllPopups } from '../windows/popup-window-factory.ts'
import { getAutoLaunchService } from './auto-launch.ts'
import { type ConfigEffect, ConfigEffects } from './config-effects.ts'
import { labelTray } from './tray.ts'

const log = getLogger('bootstrap')
const reapplyTheme = () => reapplyThemeToAllPopups()
const applyObservation = () => getInputTelemetryService().applyConfig()

const EFFECTS: [ConfigKey, ConfigEffect][] = [
  ['autoLaunch', (enabled) => getAutoLaunchService().setEnabled(enabled === true)],
  ['theme', reapplyTheme],
  [
    'language',
    () => {
      reapplyTheme()
      labelTray()
    },
  ],
  ['inputTelemetryEnabled', applyObservation],
  ['inputTelemetryPaused', applyObservation],
  ['typoAutoCorrectEnabled', applyObservation],
  ['suggestionEnabled', applyObservation],
]

export function initConfigEffects(): void {
  const effects = new ConfigEffects({
    subscribe: onConfigChanged,
    onError: (key, error) => log.warn(`[config-effects] ${key} 적용 실패: ${causeOf(error)}`),
  })
  for (const [key, effect] of EFFECTS) effects.register(key, effect)
  effects.start()
  getShutdownRegistry().register({ name: 'config-effects', dispose: () => effects.dispose() })
}
