import type { DictationMode } from '../../shared/dictation/session.ts'

export interface ZaredGestureKind {
  type: 'press' | 'release'
  mode: DictationMode
  /** The binding records while it is held. */
  holdMode: boolean
}

type ZaredIntentPhase = 'idle' | 'recording' | 'processing'
type ZaredIntent = { type: 'start'; mode: DictationMode } | { type: 'stop' } | { type: 'ignore' }

const IGNORE: ZaredIntent = { type: 'ignore' }

export function deriveZaredIntentPhase(isActive: boolean, stopRequested: boolean): ZaredIntentPhase {
  if (!isActive) return 'idle'
  return stopRequested ? 'processing' : 'recording'
}

/** What a key gesture means now. A session that is being processed takes no more of them. */
export function resolveZaredIntent(gesture: ZaredGestureKind, phase: ZaredIntentPhase): ZaredIntent {
  const { type, mode, holdMode } = gesture
  const isHold = mode === 'dictation' && holdMode
  if (phase === 'idle') return type === 'press' ? { type: 'start', mode } : IGNORE
  if (phase === 'processing') return IGNORE
  return (type === 'release') === isHold ? { type: 'stop' } : IGNORE
}
