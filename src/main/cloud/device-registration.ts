import { randomUUID } from 'node:crypto'
import { hostname, release, type } from 'node:os'
import type { SupabaseClient } from '@supabase/supabase-js'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { isUuid } from './adapters/values.ts'
import { toSyncRemoteError } from './sync-errors.ts'
import { rowsOf } from './sync-remote.ts'

const log = getLogger('DeviceRegistration')

const DEVICE_COLUMNS = 'id,installation_id,platform,revoked_at'
const NAME_LENGTH = 120
/** The account's list knows no other desktops. */
const PLATFORMS: Readonly<Record<string, string>> = { win32: 'windows', darwin: 'macos' }

type DeviceCheckResult = { status: 'active'; deviceId: string } | { status: 'revoked' } | { status: 'unsupported' }

export interface DeviceInfo {
  platform: string | undefined
  device_name: string
  app_version: string
  os_version: string
}

interface CheckIn {
  client: SupabaseClient
  userId: string
  /** Whoever has just signed in wants this computer in the list again. */
  isSignIn: boolean
  /** The row of the last check, whose absence means that another device removed it. */
  knownDeviceId: string | null
  info?: DeviceInfo
}

function currentDeviceInfo(): DeviceInfo {
  return {
    platform: PLATFORMS[process.platform],
    device_name: (hostname().trim() || 'Desktop').slice(0, NAME_LENGTH),
    app_version: app.getVersion(),
    os_version: `${type()} ${release()}`.slice(0, NAME_LENGTH),
  }
}

/** Keeps this computer in the account's list of devices, and notices when another device took it out. */
export async function checkInDesktopDevice(checkIn: CheckIn): Promise<DeviceCheckResult> {
  const { client, userId, isSignIn, knownDeviceId, info = currentDeviceInfo() } = checkIn
  const { platform, ...details } = info
  if (!platform) return { status: 'unsupported' }
  const found = await readOwnDevice(client, userId, knownDeviceId)
  const isGone = found ? found.isRevoked : knownDeviceId !== null
  if (isGone && !isSignIn) return revoked(found?.id ?? knownDeviceId)
  if (!found || isGone) return register(checkIn, info, isGone ? newInstallationId() : installationId())

  const refresh = client
    .from('devices')
    .update({ ...details, last_seen_at: new Date().toISOString() })
    .eq('id', found.id)
    .eq('user_id', userId)
  const [row] = rowsOf(await answerOf(refresh.select(DEVICE_COLUMNS)))
  const refreshed = parseDevice(row)
  if (refreshed && !refreshed.isRevoked) return { status: 'active', deviceId: refreshed.id }
  return isSignIn ? register(checkIn, info, newInstallationId()) : revoked(found.id)
}

/** Only reads: a write would tell every device of the account, and each would look again. */
export async function isDeviceRevoked(client: SupabaseClient, userId: string, knownDeviceId: string): Promise<boolean> {
  const found = await readOwnDevice(client, userId, knownDeviceId)
  if (found && !found.isRevoked) return false
  revoked(knownDeviceId)
  return true
}

export async function unregisterDesktopDevice(client: SupabaseClient): Promise<void> {
  const id = configGet('deviceInstallationId')
  if (!id) return
  try {
    await answerOf(client.rpc('unregister_current_device', { current_installation_id: id }))
  } catch (thrown) {
    log.warn(`Device unregister failed: ${causeOf(thrown)}`)
  }
}

async function register(
  { client, userId }: CheckIn,
  info: DeviceInfo,
  installation: string,
): Promise<DeviceCheckResult> {
  const row = { user_id: userId, installation_id: installation, ...info }
  const device = parseDevice(await answerOf(client.from('devices').insert(row).select(DEVICE_COLUMNS).single()))
  if (!device) throw new Error('Device registration returned no row')
  log.info(`Desktop device registered: ${device.id} (${info.platform})`)
  return { status: 'active', deviceId: device.id }
}

function revoked(deviceId: string | null): DeviceCheckResult {
  log.warn(`Desktop device ${deviceId} was disconnected from another device`)
  return { status: 'revoked' }
}

async function readOwnDevice(client: SupabaseClient, userId: string, knownDeviceId: string | null) {
  const devices = client.from('devices').select(DEVICE_COLUMNS).eq('user_id', userId)
  const own = knownDeviceId ? devices.eq('id', knownDeviceId) : devices.eq('installation_id', installationId())
  return parseDevice(rowsOf(await answerOf(own.limit(1)))[0])
}

function installationId(): string {
  const stored = configGet('deviceInstallationId')
  return isUuid(stored) ? stored : newInstallationId()
}

/** Stored before it is used: a registration that is cut off must be found again. */
function newInstallationId(): string {
  const id = randomUUID()
  configSet('deviceInstallationId', id)
  return id
}

function parseDevice(row: unknown): { id: string; isRevoked: boolean } | null {
  return isRecord(row) && isUuid(row.id) ? { id: row.id, isRevoked: typeof row.revoked_at === 'string' } : null
}

async function answerOf(request: PromiseLike<{ data: unknown; error: unknown; status: number }>): Promise<unknown> {
  const { data, error, status } = await request
  if (error) throw toSyncRemoteError({ ...(error as object), status })
  return data
}
