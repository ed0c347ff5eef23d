import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import type { KeyBinding } from '../../shared/keys/binding.ts'

/** One press or release of a bound action. Times are milliseconds since the epoch. */
export interface KeyBindingTriggerEvent {
  actionId: KeyBindingActionId
  type: 'pressed' | 'released'
  isDoublePress: boolean
  /** A property of the action, not of the gesture: its consumer ends it at the release. */
  holdMode: boolean
  /** When the key went down, or when its release was handled. */
  timestamp: number
  /** How long the key was held; 0 for a press. */
  durationMs: number
  /** The receiver's own copy. */
  binding: KeyBinding
}
