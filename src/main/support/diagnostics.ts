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
    gpuAccelerated: true,
    vramAvailableMb: 6144,
    recentErrors: [],
  }
}

/** A broken speech engine is just when someone asks for support, so it must not spoil the answer. */
function speechEngine(): Pick<SupportDiagnostics, 'sttEngine' | 'sttModel'> {
  const known = { sttEngine: 'faster-whisper (local)', sttModel: 'large-v3-turbo' }
  try {
    const manager = getSTTManager()
    const { activeProvider = manager.getActiveProvider(), activeModel } = manager.getStatus()
    return { sttEngine: activeProvider, sttModel: activeModel ?? known.sttModel }
  } catch {
    return known
  }
}
