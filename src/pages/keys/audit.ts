import {
  detectBindingConflicts,
  KEYBINDING_ACTIONS,
  type KeyBindingActionId,
  type KeyBindingMap,
} from '../../shared/keys/actions.ts'
import { bindingKey, type KeyBinding } from '../../shared/keys/binding.ts'
import { validateBinding } from '../../shared/keys/validation.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

export interface KeyBindingIssue {
  kind: 'invalid' | 'conflict'
  actionId: KeyBindingActionId
  bindingIndex: number
  binding: KeyBinding
  reasonKey?: TextKey | null
  conflictActionIds: KeyBindingActionId[]
}

/** Bindings that can't work, each conflicting pair of actions once, under the id that sorts first. */
export function auditKeyBindingMap(map: KeyBindingMap): KeyBindingIssue[] {
  const issues: KeyBindingIssue[] = []
  const reported = new Set<string>()
  for (const { id: actionId } of KEYBINDING_ACTIONS) {
    for (const [bindingIndex, binding] of (map[actionId] ?? []).entries()) {
      const found = { actionId, bindingIndex, binding: { ...binding } }
      const { valid, reasonKey } = validateBinding(binding)
      if (!valid) issues.push({ ...found, kind: 'invalid', reasonKey, conflictActionIds: [] })

      const conflictActionIds = detectBindingConflicts(actionId, binding, map)
        .map((conflict) => conflict.actionId)
        .filter((other) => other > actionId && !reported.has(`${bindingKey(binding)}:${actionId}:${other}`))
        .sort()
      for (const other of conflictActionIds) reported.add(`${bindingKey(binding)}:${actionId}:${other}`)
      if (conflictActionIds.length > 0) issues.push({ ...found, kind: 'conflict', conflictActionIds })
    }
  }
  return issues
}
