import type { UpdateChannel } from '../../shared/updates/version-order.ts'
import { evaluateUpdateOffer, type IgnoreReason, type UpdateDecision, type UpdatePolicy } from './update-policy.ts'

/** What is in flight: a question that is open, and an installer that is on its way or on disk. */
interface UpdateSession {
  readonly consenting: string | null
  readonly payload: { readonly version: string; readonly phase: 'downloading' | 'downloaded' } | null
}

export const IDLE_UPDATE_SESSION: UpdateSession = { consenting: null, payload: null }

export type UpdateSessionEvent =
  | { type: 'consent-opened' | 'download-started' | 'download-finished'; version: string }
  | { type: 'consent-closed' | 'download-failed' }

interface UpdateGateContext {
  policy: UpdatePolicy
  channel: UpdateChannel
  currentVersion: string
  deviceId: string
}

export type UpdateBlockReason = IgnoreReason | 'version-changed'

type UpdateGateResult = { allowed: true; decision: UpdateDecision } | { allowed: false; reason: UpdateBlockReason }

export type UpdateTrigger =
  | { type: 'consented'; version: string; offeredVersion: string | null }
  | { type: 'policy-refreshed' | 'download-finished' }
  | { type: 'restart-answered'; answer: 'restart' | 'later' }

export type UpdateAction =
  | { type: 'none' }
  | { type: 'download'; version: string; decision: UpdateDecision }
  | { type: 'drop-consent' | 'cancel-pending'; version: string; reason: UpdateBlockReason }
  | { type: 'keep-pending' | 'install'; version: string }
  | { type: 'ask-restart'; version: string; mandatory: boolean }

export function reduceUpdateSession(state: UpdateSession, event: UpdateSessionEvent): UpdateSession {
  switch (event.type) {
    case 'consent-opened':
      return { ...state, consenting: event.version }
    case 'consent-closed':
      return { ...state, consenting: null }
    case 'download-started':
      return { ...state, payload: { version: event.version, phase: 'downloading' } }
    case 'download-finished':
      return { ...state, payload: { version: event.version, phase: 'downloaded' } }
    case 'download-failed':
      return state.payload?.phase === 'downloading' ? { ...state, payload: null } : state
  }
}

/** Whether the publisher's policy still allows a version that the user has agreed to. */
function gateVersion(version: string, context: UpdateGateContext): UpdateGateResult {
  const evaluation = evaluateUpdateOffer({ ...context, targetVersion: version, skippedVersion: null })
  return evaluation.action === 'ignore'
    ? { allowed: false, reason: evaluation.reason }
    : { allowed: true, decision: evaluation.decision }
}

/** Asked at every turn, so that a policy that changed after the user's consent still counts. */
export function nextUpdateAction(
  state: UpdateSession,
  trigger: UpdateTrigger,
  context: UpdateGateContext,
): UpdateAction {
  if (trigger.type === 'consented') {
    const { version } = trigger
    if (trigger.offeredVersion !== version) return { type: 'drop-consent', version, reason: 'version-changed' }
    const gate = gateVersion(version, context)
    return gate.allowed
      ? { type: 'download', version, decision: gate.decision }
      : { type: 'drop-consent', version, reason: gate.reason }
  }

  if (!state.payload) return { type: 'none' }
  const { version, phase } = state.payload
  const gate = gateVersion(version, context)
  if (!gate.allowed) return { type: 'cancel-pending', version, reason: gate.reason }
  const { mandatory } = gate.decision
  if (phase === 'downloaded') {
    if (trigger.type === 'download-finished') return { type: 'ask-restart', version, mandatory }
    if (trigger.type === 'restart-answered' && (trigger.answer === 'restart' || mandatory)) {
      return { type: 'install', version }
    }
  }
  return { type: 'keep-pending', version }
}

/** For the log. */
export function describeBlock(
  reason: UpdateBlockReason,
  { channel, policy }: UpdateGateContext,
  offeredVersion: string | null,
): string {
  switch (reason) {
    case 'kill-switch':
      return '원격 킬 스위치 활성'
    case 'channel':
      return `채널 ${channel} 정책상 허용되지 않음`
    case 'skipped':
      return '사용자가 건너뛴 버전'
    case 'rollout':
      return `staged rollout(${policy.stagingPercentage}%) 밖`
    case 'version-changed':
      return `업데이터 대상이 v${offeredVersion ?? '?'} 로 바뀜`
  }
}
