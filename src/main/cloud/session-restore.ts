import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { untilMeetingIsSaved } from './running-captures.ts'
import { loadSessionRecord, type SessionRecord } from './session-token-store.ts'
import { endSession, requestTokens, SessionOverError, type SessionTokens } from './sign-in-service.ts'

const log = getLogger('CloudSyncService')

const RETRY_DELAYS_MS = [15_000, 30_000, 60_000, 120_000, 300_000] as const

interface Listener {
  onRestored(tokens: SessionTokens): Promise<void>
  /** The sign-in service has ended the session. */
  onOver(): Promise<void>
  /** Nobody could say whether it is over. It is tried again by itself. */
  onPostponed(stored: SessionRecord, isFirst: boolean): Promise<void>
}

/** Takes up the session of an earlier run, however long the way to the sign-in service is shut. */
export class SessionRestore {
  readonly #listener: Listener
  readonly #alone: (work: () => Promise<void>) => Promise<void>
  #timer: ReturnType<typeof setTimeout> | undefined
  #attempt = 0
  /** Grows with each sign-in and sign-out, so that an older answer is known to be late. */
  #epoch = 0

  /** The outcome is handled within `alone`, like every other change of who is signed in. */
  constructor(alone: (work: () => Promise<void>) => Promise<void>, listener: Listener) {
    this.#alone = alone
    this.#listener = listener
  }

  async start(stored: SessionRecord): Promise<void> {
    const epoch = this.#epoch
    let tokens: SessionTokens | undefined
    let failure: unknown
    try {
      tokens = await requestTokens(stored.refreshToken)
    } catch (thrown) {
      failure = thrown
      // At the start of the program nobody is in one yet.
      if (thrown instanceof SessionOverError && this.#attempt > 0) await untilMeetingIsSaved()
    }
    await this.#alone(async () => {
      if (epoch !== this.#epoch) {
        if (tokens) await endSession(tokens.access_token).catch(() => {})
      } else if (tokens) {
        log.info(`Restored session for user: ${tokens.user.id}`)
        await this.#listener.onRestored(tokens)
      } else if (failure instanceof SessionOverError) {
        log.error(`세션 복원 실패 — 재로그인 필요: ${causeOf(failure)} (토큰 만료 또는 서버 세션 무효화)`)
        this.cancel()
        await this.#listener.onOver()
      } else {
        log.warn(`세션 복원 보류(일시 오류) — 토큰 보관, 나중에 다시 시도: ${causeOf(failure)}`)
        const isFirst = this.#attempt === 0
        this.#retryLater()
        await this.#listener.onPostponed(stored, isFirst)
      }
    })
  }

  cancel(): void {
    this.#epoch++
    clearTimeout(this.#timer)
    this.#attempt = 0
  }

  #retryLater(): void {
    const delay = RETRY_DELAYS_MS[this.#attempt] ?? RETRY_DELAYS_MS[4]
    this.#attempt++
    log.info(`Session restore retry #${this.#attempt} in ${delay}ms`)
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      const stored = loadSessionRecord()
      if (stored) void this.start(stored)
    }, delay).unref()
  }
}
