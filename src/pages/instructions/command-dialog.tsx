import { Textarea, TextInput } from '@mantine/core'
import { useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { editedPrompt, inUserLanguage, promptToEdit } from '../../shared/instructions/builtin-instructions.ts'
import { type CustomInstruction, INSTRUCTION_LIMITS } from '../../shared/instructions/instruction-policy.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { EditDialog } from '../tools/edit-dialog.tsx'
import { commandSaveError } from './pipeline-model.ts'

interface CommandDialogProps {
  /** The command to change, as it is by now; without one, a new command is made. */
  instruction: CustomInstruction | null
  onClose: () => void
  onSaved: () => void
}

export function CommandDialog({ instruction, onClose, onSaved }: CommandDialogProps) {
  const { t, locale } = useI18n()
  const shown = instruction && inUserLanguage(instruction, t)
  const [opened] = useState({
    name: shown?.name ?? '',
    description: shown?.description ?? '',
    prompt: instruction ? promptToEdit(instruction, locale) : t('commands.defaultPrompt'),
  })
  const [draft, setDraft] = useState(opened)
  const [error, setError] = useState<string | null>(null)
  const canSave = draft.name.trim() !== '' && draft.prompt.trim() !== ''
  /** Of a built-in command only the prompt is the user's to change. */
  const isBuiltin = instruction?.isBuiltin ?? false

  const save = async () => {
    const trimmed = { name: draft.name.trim(), description: draft.description.trim(), prompt: draft.prompt.trim() }
    const problem = commandSaveError(trimmed)
    setError(problem && t(problem))
    if (problem) return
    const changed =
      instruction &&
      (await answerOf(
        // The rest stays as another device may have made it meanwhile.
        desktopApi.instruction.update({
          id: instruction.id,
          ...(draft.name !== opened.name && { name: trimmed.name }),
          ...(draft.description !== opened.description && { description: trimmed.description }),
          ...(draft.prompt !== opened.prompt && { prompt: editedPrompt(instruction.id, trimmed.prompt, locale) }),
        }),
      ))
    // Deleted on another device meanwhile, it begins anew.
    const isThere = changed && !(changed.success && changed.data === null)
    const answer = isThere ? changed : await answerOf(desktopApi.instruction.create(trimmed))
    if (answer.success) {
      onSaved()
      return
    }
    setError(errorText(answer.error, t))
  }
  const field = (key: keyof typeof draft) => ({
    value: draft[key],
    maxLength: INSTRUCTION_LIMITS[key],
    onChange(event: { currentTarget: { value: string } }) {
      const { value } = event.currentTarget
      setDraft((before) => ({ ...before, [key]: value }))
      setError(null)
    },
  })

  return (
    <EditDialog
      title={t(instruction ? 'commands.editTitle' : 'commands.addTitle')}
      size="lg"
      canSave={canSave}
      error={error}
      save={save}
      onClose={onClose}
    >
      <TextInput
        {...field('name')}
        data-autofocus={!isBuiltin || undefined}
        disabled={isBuiltin}
        label={t('commands.name')}
      />
      <TextInput {...field('description')} disabled={isBuiltin} label={t('commands.description')} />
      <Textarea
        {...field('prompt')}
        data-autofocus={isBuiltin || undefined}
        label={t('commands.promptTemplate')}
        description={`${t('commands.promptHelp')} · ${draft.prompt.length}/${INSTRUCTION_LIMITS.prompt}`}
        inputWrapperOrder={['label', 'input', 'description']}
        autosize
        minRows={4}
        maxRows={12}
      />
    </EditDialog>
  )
}
