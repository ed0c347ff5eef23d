import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { endSession, NoTokenError, requestTokens, SessionOverError, type SessionTokens } from './sign-in-service.ts'

const log = getLogger('CloudSyncService')

interface Listener {
  /** Each refresh token serves once: the next start of the program needs the newest. */
  onRenewed(tokens: SessionTokens): void
  /** The sign-in service has ended the session. */
  onOver(): void
}

/** A token is renewed while it still works, because it may be on its way for a while. */
const MARGIN_MS = 90_000
/** After a failure the service is left alone for this long. */
const PAUSE_MS = 10_000

/**
 * The session of one account. It hands out the access token and renews it in time, by the time that has passed
 * and not by the clock on the wall, which may be hours off.
 */
export class AccountSession {
  #current: { tokens: SessionTokens; monotonic: number; wall: number }
  #renewal: Promise<SessionTokens> | undefined
  #failure: { thrown: unknown; until: number } | undefined
  #isClosed = false
  readonly #listener: Listener

  constructor(tokens: SessionTokens, listener: Listener) {
    this.#current = heldSince(tokens)
    this.#listener = listener
  }

  get tokens(): SessionTokens {
    return this.#current.tokens
  }

  async accessToken(): Promise<string> {
    if (this.#isClosed) throw new NoTokenError('it is over')
    const { access_token: token, expires_in: seconds } = this.tokens
    const lifetime = seconds * 1000
    if (this.#age() < lifetime - Math.min(MARGIN_MS, lifetime / 4)) return token
    try {
      return (await this.#renew()).access_token
    } catch (thrown) {
      if (this.#isClosed || this.#age() >= lifetime) throw thrown
      return token
    }
  }

  /** Nobody renews or hands out the tokens any more, whatever the server answers. */
  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    try {
      await endSession(this.tokens.access_token)
    } catch (thrown) {
      log.info(`The server has not heard of the sign-out: ${causeOf(thrown)}`)
    }
  }

  #renew(): Promise<SessionTokens> {
    if (this.#failure && performance.now() < this.#failure.until) return Promise.reject(this.#failure.thrown)
    this.#renewal ??= this.#renewAlone().finally(() => {
      this.#renewal = undefined
    })
    return this.#renewal
  }

  async #renewAlone(): Promise<SessionTokens> {
    try {
      const tokens = await requestTokens(this.tokens.refresh_token)
      if (this.#isClosed) throw new NoTokenError('it was closed meanwhile')
      this.#current = heldSince(tokens)
      this.#failure = undefined
      this.#listener.onRenewed(tokens)
      return tokens
    } catch (thrown) {
      if (this.#isClosed) throw thrown
      if (thrown instanceof SessionOverError) {
        this.#isClosed = true
        this.#listener.onOver()
      } else {
        this.#failure = { thrown, until: performance.now() + PAUSE_MS }
      }
      throw thrown
    }
  }

  /** The wall's clock counts where it is ahead, because the other one may stand still while the computer sleeps. */
  #age(): number {
    const { monotonic, wall } = this.#current
    return Math.max(performance.now() - monotonic, Date.now() - wall)
  }
}

function heldSince(tokens: SessionTokens) {
  return { tokens, monotonic: performance.now(), wall: Date.now() }
}
