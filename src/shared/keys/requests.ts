import type { BindingConflict, KeyBindingActionId, KeyBindingMap } from './actions.ts'
import type { KeyBinding } from './binding.ts'
import type { BindingValidation } from './validation.ts'

export interface SetBindingsRequest {
  actionId: KeyBindingActionId
  bindings: KeyBinding[]
}

export interface KeyBindingValidateReply {
  validation: BindingValidation
  conflicts: BindingConflict[]
}

export interface KeyBindingTriggerNotice {
  actionId: KeyBindingActionId
  type: 'pressed' | 'released'
  isDoublePress: boolean
}

export interface KeyBindingChangedEvent {
  map: KeyBindingMap
}
