import type { RealtimeChannel } from '@supabase/supabase-js'
import { realtimeTables } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { AccountConnection } from './account-client.ts'

const log = getLogger('CloudSyncService')

const RETRY_DELAYS_MS = [1000, 3000, 10_000]
interface Listener {
  onChange(): void
  onDevicesChange(): void
  /** The connection was lost, and is there again: nobody told of what changed meanwhile. */
  onReturn(): void
}

/** Says when another device changed something. It may fall silent: whoever listens also looks by the clock. */
export class RealtimeFeed {
  readonly #account: AccountConnection
  readonly #listener: Listener
  #channel: RealtimeChannel | null = null
  #retries = 0
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  #isLost = false
  #isStopped = false

  constructor(account: AccountConnection, listener: Listener) {
    this.#account = account
    this.#listener = listener
  }

  async start(): Promise<void> {
    try {
      await this.#leave()
      await this.#join()
    } catch (thrown) {
      log.warn(`Realtime 자동 시작 실패: ${causeOf(thrown)}`)
    }
  }

  /** Begins anew where the connection was lost for longer than the retries last. */
  async ensureJoined(): Promise<void> {
    if (this.#channel?.state === 'joined') return
    this.#retries = 0
    await this.start()
  }

  async stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#retryTimer)
    await this.#leave()
    await this.#account.client.removeAllChannels()
  }

  async #leave(): Promise<void> {
    const channel = this.#channel
    this.#channel = null
    if (channel) await this.#account.client.removeChannel(channel)
  }

  async #join(): Promise<void> {
    const { client, userId } = this.#account
    await client.realtime.setAuth()
    if (this.#isStopped || this.#channel) return
    const channel = client.channel(`cloud-sync:${userId}`)
    this.#channel = channel
    const listen = (table: string, tell: () => void) =>
      channel.on('postgres_changes', { event: '*', schema: 'public', table, filter: `user_id=eq.${userId}` }, tell)
    for (const table of realtimeTables()) listen(table, this.#listener.onChange)
    listen('devices', this.#listener.onDevicesChange)
    channel.subscribe((status) => {
      if (this.#channel !== channel) return
      log.info(`Realtime 채널 상태: ${status}`)
      if (status === 'SUBSCRIBED') {
        this.#retries = 0
        clearTimeout(this.#retryTimer)
        this.#retryTimer = undefined
        if (this.#isLost) this.#listener.onReturn()
      } else this.#scheduleRetry()
      this.#isLost = status !== 'SUBSCRIBED'
    })
  }

  #scheduleRetry(): void {
    if (this.#retryTimer || this.#isStopped) return
    const delay = RETRY_DELAYS_MS[this.#retries]
    if (delay === undefined) {
      log.warn(`Realtime 재구독 ${RETRY_DELAYS_MS.length}회 실패 — the next heartbeat tries again`)
      return
    }
    this.#retries++
    log.info(`Realtime 재구독 예약 (${this.#retries}/${RETRY_DELAYS_MS.length}): ${delay}ms 후`)
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined
      if (!this.#isStopped) void this.start()
    }, delay).unref()
  }
}
