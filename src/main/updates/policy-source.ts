import { causeOf } from '../../shared/errors.ts'
import { UPDATE_POLICY_URL } from '../../shared/updates/update-feed.ts'
import { getLogger } from '../system/logger.ts'
import { DEFAULT_UPDATE_POLICY, parseUpdatePolicy, type UpdatePolicy } from './update-policy.ts'

const POLICY_FETCH_TIMEOUT_MS = 8000
const log = getLogger('UpdateService')

export interface UpdatePolicySource {
  /** Never fails. */
  load(): Promise<UpdatePolicy>
}

export function createRemotePolicySource(
  address: string = UPDATE_POLICY_URL,
  fetcher: typeof fetch = fetch,
): UpdatePolicySource {
  let lastGood: UpdatePolicy | undefined
  return {
    async load() {
      if (!address) return lastGood ?? DEFAULT_UPDATE_POLICY
      try {
        const response = await fetcher(address, {
          cache: 'no-store',
          signal: AbortSignal.timeout(POLICY_FETCH_TIMEOUT_MS),
        })
        if (!response.ok) throw new Error(`HTTP ${response.status}`)
        lastGood = parseUpdatePolicy(await response.json())
        const { minimumSupportedVersion, killSwitch, stagingPercentage } = lastGood
        log.info(
          `원격 업데이트 정책 적용 — min=${minimumSupportedVersion}, killSwitch=${killSwitch}, staging=${stagingPercentage}%`,
        )
      } catch (thrown) {
        const fallback = lastGood ? '마지막 정책 유지' : '내장 기본값 사용'
        log.debug(`원격 업데이트 정책 로드 실패 — ${fallback}: ${causeOf(thrown)}`)
      }
      return lastGood ?? DEFAULT_UPDATE_POLICY
    },
  }
}
