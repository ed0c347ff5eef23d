import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import type { ConfigChangedEvent } from '../../shared/settings/config.ts'
import { getCurrentUserId } from '../data/database.ts'
import { getLogger } from '../system/logger.ts'
import { type AudioOwner, isAudioSyncEnabled, listLocalAudioOwners } from './audio-sync.ts'
import { type ChangeOp, enqueueChange } from './outbox.ts'
import { SYNCED_CONFIG_KEYS } from './settings-policy.ts'
import { isApplyingRemoteSettings, SETTINGS_ROW_ID } from './settings-sync.ts'

const log = getLogger('CloudSyncService')

interface ChangeRecorderOptions {
  /** Whose changes are kept for the server; null while nobody uses an account. */
  accountId(): string | null
  onRecorded(): void
}

/** Notes in the outbox what is to go to the account's other devices. Whoever made the change never hears of a failure. */
export class ChangeRecorder {
  readonly #options: ChangeRecorderOptions

  constructor(options: ChangeRecorderOptions) {
    this.#options = options
  }

  /** What is written while nobody is signed in reaches the server with the import at the next sign-in. */
  record(entity: SyncEntity, id: string, op: ChangeOp, changed?: readonly string[]): void {
    const accountId = this.#options.accountId()
    if (!accountId || getCurrentUserId() !== accountId) return
    // All recordings are queued once the user wants them there.
    if (entity.endsWith('_audio') && !isAudioSyncEnabled()) return
    try {
      enqueueChange(entity, id, op, changed)
      this.#options.onRecorded()
    } catch (thrown) {
      log.warn(`Sync enqueue ${entity}/${id} failed: ${causeOf(thrown)}`)
    }
  }

  recordSetting({ key, value }: ConfigChangedEvent): void {
    if (isApplyingRemoteSettings()) return
    const isSynced = SYNCED_CONFIG_KEYS.some((synced) => synced === key)
    if (isSynced) this.record('user_settings', SETTINGS_ROW_ID, 'upsert', [key])
    if (key === 'cloudSyncAudio' && value === true && this.#options.accountId()) {
      this.#recordRecordings().catch((thrown) => log.warn(`Audio re-queue failed: ${causeOf(thrown)}`))
    }
  }

  async #recordRecordings(): Promise<void> {
    const userId = getCurrentUserId()
    for (const owner of ['history', 'meeting'] satisfies AudioOwner[]) {
      const ids = await listLocalAudioOwners(owner)
      if (getCurrentUserId() !== userId) return
      for (const id of ids) this.record(`${owner}_audio`, id, 'upsert')
    }
  }
}
