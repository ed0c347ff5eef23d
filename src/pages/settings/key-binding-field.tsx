import { IconPlus, IconRestore, IconX } from '@tabler/icons-react'
import { useState } from 'react'
import type { IPCResult } from '../../shared/errors.ts'
import { actionLabelKey, findActionSpec, type KeyBindingActionId } from '../../shared/keys/actions.ts'
import { bindingKey, bindingsEqual, type KeyBinding, kb, VK } from '../../shared/keys/binding.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import { desktopApi } from '../desktop-api.ts'
import { useBindingLabel } from '../keys/binding-text.ts'
import { BindingKeycaps } from '../keys/keycaps.tsx'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { KeyBindingPicker } from './key-binding-picker.tsx'
import classes from './settings.module.css'

interface KeyBindingFieldProps {
  actionId: KeyBindingActionId
  /** Null until the stored ones have arrived: nothing may be added to a list that isn't known. */
  bindings: readonly KeyBinding[] | null
}

/** Whether the key also writes characters or changes the typing mode depends on the layout in use. */
const isForTypingSomewhere = (binding: KeyBinding) => bindingsEqual(binding, kb(VK.AltRight))

/** The shortcuts of one action. What is shown is always what the main process has stored. */
export function KeyBindingField({ actionId, bindings }: KeyBindingFieldProps) {
  const { t } = useI18n()
  const labelOf = useBindingLabel()
  /** The actions that were in the way of the last change; null when nothing was. */
  const [failure, setFailure] = useState<{ conflicts?: KeyBindingActionId[] } | null>(null)
  const [isPicking, setIsPicking] = useState(false)
  const spec = findActionSpec(actionId)
  if (!spec) return null
  const label = t(spec.labelKey)
  const shown = bindings ?? []

  const send = (request: Promise<IPCResult<unknown>>) =>
    request.then(
      (answer) => setFailure(answer.success ? null : { ...answer.error.details }),
      () => setFailure({}),
    )
  const store = (next: KeyBinding[]) => void send(desktopApi.keybinding.setBindings({ actionId, bindings: next }))

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields
    <div role="group" aria-label={label} className={classes.row}>
      <div className={classes.rowLine}>
        <div className={classes.rowText}>
          <PhosphorText variant="body" component="div" style={{ color: 'var(--vy-text-primary)' }}>
            {label}
            <span className={classes.badges}>
              {spec.holdMode && <TactileBadge>{t('keybinding.ui.holdMode')}</TactileBadge>}
              {spec.doublePress && <TactileBadge>{t('keybinding.ui.doublePress')}</TactileBadge>}
            </span>
          </PhosphorText>
          <PhosphorText variant="small" component="div">
            {joinSentences(
              t(spec.descriptionKey),
              spec.doublePress && shown.some(isForTypingSomewhere) && t('keybinding.ui.holdSecondPress'),
            )}
          </PhosphorText>
          {failure && (
            <PhosphorText variant="small" component="div" role="alert" style={{ color: 'var(--vy-status-danger)' }}>
              {t('keybinding.ui.saveFailed')}
              {failure.conflicts?.map((other) => (
                <div key={other}>{t('keybinding.ui.conflictWith', { action: t(actionLabelKey(other)) })}</div>
              ))}
            </PhosphorText>
          )}
        </div>
        <div className={classes.bindings}>
          {bindings && shown.length === 0 && (
            <PhosphorText variant="small">{t('keybinding.ui.noBindings')}</PhosphorText>
          )}
          {shown.map((binding) => (
            <span key={bindingKey(binding)} className={classes.binding}>
              <BindingKeycaps binding={binding} size="sm" />
              <IconButton
                size="sm"
                label={t('keybinding.ui.remove', { keys: labelOf(binding) })}
                onClick={() => store(shown.filter((other) => !bindingsEqual(other, binding)))}
              >
                <IconX size={13} />
              </IconButton>
            </span>
          ))}
          <PhysicalButton
            size="sm"
            disabled={!bindings}
            leftSection={<IconPlus size={14} />}
            aria-label={`${label} — ${t('keybinding.ui.add')}`}
            onClick={() => setIsPicking(true)}
          >
            {t('keybinding.ui.add')}
          </PhysicalButton>
          <IconButton
            label={`${label} — ${t('keybinding.ui.reset')}`}
            hint={t('keybinding.ui.reset')}
            onClick={() => void send(desktopApi.keybinding.resetAction({ actionId }))}
          >
            <IconRestore size={16} />
          </IconButton>
        </div>
      </div>
      {isPicking && (
        <KeyBindingPicker
          actionId={actionId}
          existingBindings={shown}
          onClose={() => setIsPicking(false)}
          onConfirm={(binding) => store([...shown, binding])}
        />
      )}
    </div>
  )
}
