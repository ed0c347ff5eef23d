import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { causeOf } from '../../shared/errors.ts'
import type { AudioDeviceInfo } from '../../shared/speech/types.ts'
import { getLogger } from '../system/logger.ts'
import { powershellPath } from '../system/powershell.ts'

const SYSTEM_DEFAULT: AudioDeviceInfo = { deviceId: 'default', label: '시스템 기본 마이크', isDefault: true }
const WINDOWS_FALLBACK: AudioDeviceInfo = { deviceId: 'default', label: '기본 마이크 (Default)', isDefault: true }
const WINDOWS_QUERY =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; ' +
  'Get-PnpDevice -Class AudioEndpoint -Status OK | Select-Object InstanceId, FriendlyName | ConvertTo-Json -Compress'
/** PowerShell's first start after the computer's takes long. */
const WINDOWS_PATIENCE_MS = 60_000

/** The outside programs that know the devices; each answers its output. */
interface DeviceQueries {
  windows(): Promise<string>
  macos(): Promise<string>
}

const systemQueries: DeviceQueries = {
  windows: async () =>
    (
      await promisify(execFile)(powershellPath(), ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_QUERY], {
        encoding: 'utf8',
        timeout: WINDOWS_PATIENCE_MS,
        windowsHide: true,
      })
    ).stdout,
  macos: async () =>
    (
      await promisify(execFile)('/usr/sbin/system_profiler', ['SPAudioDataType', '-json'], {
        encoding: 'utf8',
        timeout: 5_000,
        maxBuffer: 1_048_576,
      })
    ).stdout,
}

export async function listAudioDevices(
  platform: string = process.platform,
  queries: DeviceQueries = systemQueries,
): Promise<AudioDeviceInfo[]> {
  const log = getLogger('AudioCaptureService')
  const devices = [SYSTEM_DEFAULT]
  try {
    if (platform === 'win32') devices.push(...(await windowsDevices(queries)))
    else if (platform === 'darwin') devices.push(...macDevices(await queries.macos()))
  } catch (thrown) {
    log.warn(`Failed to enumerate audio devices: ${causeOf(thrown)}`)
  }
  log.debug(`Found ${devices.length} audio device(s) on ${platform}`)
  return devices
}

/** Whether the system has told of its devices, so that it needn't be asked again. */
export function isFinal(devices: readonly AudioDeviceInfo[]): boolean {
  return !devices.includes(WINDOWS_FALLBACK)
}

/** Windows lists speakers as well, whose ids begin with this. */
const PLAYS_SOUND = /\\MMDEVAPI\\\{0\.0\.0\./i

/** The recorder finds a Windows device by its friendly name, so the name is the id. Which one is the default isn't told. */
async function windowsDevices(queries: DeviceQueries): Promise<AudioDeviceInfo[]> {
  try {
    const output = (await queries.windows()).trim()
    const parsed: unknown = JSON.parse(output)
    const endpoints = (Array.isArray(parsed) ? parsed : [parsed]) as { InstanceId?: string; FriendlyName?: string }[]
    const devices = endpoints
      .filter((endpoint) => endpoint?.InstanceId && endpoint.FriendlyName && !PLAYS_SOUND.test(endpoint.InstanceId))
      .map(({ FriendlyName: name = '' }) => ({ deviceId: name, label: name, isDefault: false }))
    return devices.length > 0 ? devices : [WINDOWS_FALLBACK]
  } catch {
    return [WINDOWS_FALLBACK]
  }
}

interface MacAudioItem {
  _name?: string
  coreaudio_input_source?: string
  coreaudio_device_input?: number
  coreaudio_default_audio_input_device?: string
}

/** Every entry records from the default input; its label is for display only. */
function macDevices(output: string): AudioDeviceInfo[] {
  if (!output.trim()) return []
  const report = JSON.parse(output) as { SPAudioDataType?: { _items?: MacAudioItem[] }[] }
  const devices = new Map<string, AudioDeviceInfo>()
  for (const item of (report.SPAudioDataType ?? []).flatMap((group) => group._items ?? [])) {
    const label = item._name || item.coreaudio_input_source
    if (typeof item.coreaudio_device_input !== 'number' || item.coreaudio_device_input <= 0) continue
    if (!label || devices.has(label)) continue
    devices.set(label, {
      deviceId: 'default',
      label,
      isDefault: item.coreaudio_default_audio_input_device === 'spaudio_yes',
    })
  }
  return [...devices.values()]
}
