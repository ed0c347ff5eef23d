import { arch, hostname, platform, release, type } from 'node:os'
import { app } from 'electron'
import type { SupportDiagnostics } from '../../shared/support/support.ts'
import { configGet } from '../settings/config-service.ts'
import { getSTTManager } from '../speech/stt-manager.ts'

export function collectDiagnostics(): SupportDiagnostics {
  return {
    machineId: `vyra-${hostname().toLowerCase().slice(0, 12)}`,
    appVersion: app.getVersion(),
    platform: `${platform()} (${arch()})`,
    osRelease: `${type()} ${release()}`,
    activeAudioDevice: configGet('selectedDeviceId') || 'Default System Microphone',
    ...speechEngine(),
  }
}

/** A broken speech engine is just when someone asks for support, so it must not spoil the answer. */
function speechEngine(): Pick<SupportDiagnostics, 'sttEngine' | 'sttModel'> {
  try {
    const manager = getSTTManager()
    const { activeProvider, activeModel } = manager.getStatus()
    return {
      sttEngine: activeProvider || manager.getActiveProvider(),
      sttModel: activeModel || configGet('sttModelId'),
    }
  } catch {
    return { sttEngine: configGet('sttProvider'), sttModel: configGet('sttModelId') }
  }
}
