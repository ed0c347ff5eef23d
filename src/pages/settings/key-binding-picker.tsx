import { Group, Modal } from '@mantine/core'
import { type ReactNode, type Ref, useEffect, useId, useRef, useState } from 'react'
import { actionLabelKey, type KeyBindingActionId } from '../../shared/keys/actions.ts'
import { type KeyBinding, normalizeBinding } from '../../shared/keys/binding.ts'
import { desktopApi } from '../desktop-api.ts'
import { readKeyboardLayout } from '../keys/keyboard-layout.ts'
import { BindingKeycaps } from '../keys/keycaps.tsx'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { useFocusBefore } from '../ui/use-focus-return.ts'
import { KeyCatalogList, type ListChoice, NO_MODIFIERS } from './key-catalog-list.tsx'
import classes from './settings.module.css'
import { useBindingCheck } from './use-binding-check.ts'
import { useKeyRecorder } from './use-key-recorder.ts'

interface KeyBindingPickerProps {
  actionId: KeyBindingActionId
  existingBindings: readonly KeyBinding[]
  onClose: () => void
  onConfirm: (binding: KeyBinding) => void
}

type Mode = 'record' | 'list'

export function KeyBindingPicker({ actionId, existingBindings, onClose, onConfirm }: KeyBindingPickerProps) {
  const { t } = useI18n()
  const [mode, setMode] = useState<Mode>('record')
  const [choice, setChoice] = useState<ListChoice>({ entry: null, modifiers: NO_MODIFIERS })
  const recorder = useKeyRecorder(mode === 'record')
  useKeyBindingCaptureSuspension()
  useFocusBefore()

  const { entry, modifiers } = choice
  const listed = entry && normalizeBinding({ device: entry.device, code: entry.code, ...modifiers })
  const candidate = mode === 'record' ? recorder.recorded : listed
  const check = useBindingCheck(actionId, candidate, existingBindings)

  const areaId = useId()
  const area = useRef<HTMLDivElement>(null)
  const againButton = useRef<HTMLButtonElement>(null)
  const saveButton = useRef<HTMLButtonElement>(null)
  const isRecorded = mode === 'record' && recorder.recorded !== null
  const { canSave, hasFault } = check
  // Whoever records by keyboard goes on with Enter: to save the shortcut, or to press another one.
  useEffect(() => {
    if (mode === 'list') return
    if (!isRecorded) area.current?.focus()
    else if (canSave) saveButton.current?.focus()
    else if (hasFault) againButton.current?.focus()
  }, [mode, isRecorded, canSave, hasFault])

  const save = () => {
    if (!candidate || !canSave) return
    onConfirm(candidate)
    onClose()
  }
  return (
    <Modal
      opened
      onClose={onClose}
      // Until something is recorded, Escape is a key like any other.
      closeOnEscape={mode === 'list' || recorder.recorded !== null}
      size="md"
      title={t('keybinding.ui.pickerTitle')}
      closeButtonProps={{ 'aria-label': t('common.close') }}
    >
      <SegmentControl<Mode>
        ariaLabel={t('keybinding.ui.pickerTitle')}
        value={mode}
        onChange={setMode}
        options={[
          { value: 'record', label: t('keybinding.ui.tabRecord') },
          { value: 'list', label: t('keybinding.ui.tabList') },
        ]}
      />
      {mode === 'record' ? (
        <RecordingArea ref={area} id={areaId} recorder={recorder} isRejected={check.rejectionKey !== null} />
      ) : (
        <KeyCatalogList choice={choice} candidate={candidate} onChange={setChoice} onSubmit={save} />
      )}
      <div aria-live="polite" className={classes.pickerLines}>
        {check.rejectionKey && <Line tone="danger">{t(check.rejectionKey)}</Line>}
        {check.isDuplicate && <Line tone="danger">{t('keybinding.ui.duplicate')}</Line>}
        {check.conflicts.map((conflict) => (
          <Line key={conflict.actionId} tone="danger">
            {t('keybinding.ui.conflictWith', {
              action: t(actionLabelKey(conflict.actionId)),
            })}
          </Line>
        ))}
        {!check.rejectionKey && check.warningKey && <Line tone="warning">{t(check.warningKey)}</Line>}
        {mode === 'record' && !candidate && <Line>{t('keybinding.ui.recordHint')}</Line>}
      </div>
      <Group justify="flex-end" gap={8} className={classes.pickerButtons}>
        {isRecorded && (
          <PhysicalButton ref={againButton} tone="ghost" onClick={recorder.clear}>
            {t('keybinding.ui.recordAgain')}
          </PhysicalButton>
        )}
        <PhysicalButton onClick={onClose}>{t('common.cancel')}</PhysicalButton>
        <PhysicalButton ref={saveButton} tone="accent" aria-describedby={areaId} disabled={!canSave} onClick={save}>
          {t('common.save')}
        </PhysicalButton>
      </Group>
    </Modal>
  )
}

function Line({ tone, children }: { tone?: 'danger' | 'warning'; children: ReactNode }) {
  return (
    <PhosphorText variant="small" component="div" style={tone && { color: `var(--vy-status-${tone})` }}>
      {children}
    </PhosphorText>
  )
}

interface RecordingAreaProps {
  ref: Ref<HTMLDivElement>
  id: string
  recorder: ReturnType<typeof useKeyRecorder>
  isRejected: boolean
}

function RecordingArea({ ref, id, recorder, isRejected }: RecordingAreaProps) {
  const { t } = useI18n()
  const { recorded, preview } = recorder
  const shown = recorded ?? preview
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: any mouse button pressed here is the shortcut itself
    <div
      ref={ref}
      id={id}
      data-autofocus
      tabIndex={-1}
      className={classes.recorder}
      data-state={isRejected ? 'rejected' : recorded ? 'recorded' : preview ? 'preview' : undefined}
      onMouseDown={recorder.onMouseDown}
      onContextMenu={(event) => event.preventDefault()}
    >
      {shown ? <BindingKeycaps binding={shown} size="lg" /> : t('keybinding.ui.pressKeys')}
    </div>
  )
}

/** While a shortcut is recorded, pressing it must not do what it does now. */
function useKeyBindingCaptureSuspension(): void {
  useEffect(() => {
    readKeyboardLayout()
    const begun = desktopApi.keybinding.beginCapture().catch(() => undefined)
    return () => {
      void begun.then(() => desktopApi.keybinding.endCapture()).catch(() => undefined)
    }
  }, [])
}
