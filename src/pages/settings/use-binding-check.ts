import { useEffect, useMemo, useState } from 'react'
import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import { bindingKey, bindingsEqual, type KeyBinding } from '../../shared/keys/binding.ts'
import type { KeyBindingValidateReply } from '../../shared/keys/requests.ts'
import { validateBinding } from '../../shared/keys/validation.ts'
import { desktopApi } from '../desktop-api.ts'

/** Judges a candidate here at once, and by the main process, which knows the other actions' shortcuts. */
export function useBindingCheck(
  actionId: KeyBindingActionId,
  candidate: KeyBinding | null,
  existing: readonly KeyBinding[],
) {
  const key = candidate && bindingKey(candidate)
  const [answered, setAnswered] = useState<{ key: string; reply: KeyBindingValidateReply } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: bindings with the same key are the same binding
  const local = useMemo(() => candidate && validateBinding(candidate), [key])

  // biome-ignore lint/correctness/useExhaustiveDependencies: bindings with the same key are the same binding
  useEffect(() => {
    if (!candidate || !key || !local?.valid) return
    let live = true
    desktopApi.keybinding.validate({ actionId, binding: candidate }).then(
      (answer) => live && setAnswered(answer.success ? { key, reply: answer.data } : null),
      () => undefined,
    )
    return () => {
      live = false
    }
  }, [actionId, key, local])

  const remote = answered?.key === key && local?.valid ? answered.reply : null
  const isDuplicate = candidate !== null && existing.some((binding) => bindingsEqual(binding, candidate))
  const conflicts = remote?.conflicts ?? []
  const rejectionKey = local?.reasonKey ?? remote?.validation.reasonKey ?? null
  return {
    isDuplicate,
    conflicts,
    rejectionKey,
    hasFault: isDuplicate || conflicts.length > 0 || rejectionKey !== null,
    warningKey: remote?.validation.warningKey ?? local?.warningKey ?? null,
    canSave: Boolean(candidate && !isDuplicate && remote?.validation.valid && conflicts.length === 0),
  }
}
