import { Textarea, TextInput } from '@mantine/core'
import { IconPlus, IconTrash } from '@tabler/icons-react'
import { useRef, useState } from 'react'
import {
  type DictationTemplate,
  type TemplateField,
  templateFieldIdProblems,
} from '../../shared/dictation/templates.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { answerOf, desktopApi, isGone } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { EditDialog } from '../tools/edit-dialog.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { addPlaceholder, newTemplateField, removePlaceholder, renamePlaceholders } from './template-fields.ts'
import classes from './templates.module.css'

interface TemplateDialogProps {
  /** The template to change; without one, a new template is made. */
  template: DictationTemplate | null
  onClose: () => void
  onSaved: () => void
}

interface EditedField extends TemplateField {
  /** A field's id is what the user types as its name, so that rows need a key of their own. */
  row: number
  /** As the output format has it, while another name is being typed. */
  placeholder: string
  /** By which it is asked for. Until someone writes a label, that is its name. */
  hasOwnLabel: boolean
}

export function TemplateDialog({ template, onClose, onSaved }: TemplateDialogProps) {
  const { t } = useI18n()
  const [error, setError] = useState<string | null>(null)
  const lastRow = useRef(0)
  const asRow = (field: TemplateField, hasOwnLabel = false): EditedField => {
    lastRow.current += 1
    return { ...field, row: lastRow.current, placeholder: field.id, hasOwnLabel }
  }
  const [name, setName] = useState(template?.name ?? '')
  const [description, setDescription] = useState(template?.description ?? '')
  const [outputFormat, setOutputFormat] = useState(template?.outputFormat ?? '{{field1}}')
  const [fields, setFields] = useState(
    () => template?.fields.map((field) => asRow(field, field.label !== field.name)) ?? [asRow(newTemplateField([], t))],
  )

  const problems = templateFieldIdProblems(fields)
  const canSave = name.trim() !== '' && fields.length > 0 && problems.every((problem) => problem === null)

  const renamed = () => new Map(fields.map(({ placeholder, id }) => [placeholder, id]))
  /** Not with each letter: on its way a name can be that of another field. */
  const placeNames = () => {
    if (problems.some((problem) => problem !== null)) return
    setOutputFormat(renamePlaceholders(outputFormat, renamed()))
    setFields((before) => before.map((field) => ({ ...field, placeholder: field.id })))
  }

  const save = async () => {
    setError(null)
    const form = {
      // All of it: a ready form was shown in the user's language, and is stored so with its first change.
      name: name.trim(),
      description: description.trim(),
      fields: fields.map(({ row: _row, placeholder: _placeholder, hasOwnLabel: _label, ...field }) => field),
      outputFormat: renamePlaceholders(outputFormat, renamed()),
    }
    const changed = template && (await answerOf(desktopApi.dictationTemplate.update({ id: template.id, ...form })))
    // Deleted on another device meanwhile, it begins anew.
    const isThere = changed && !isGone(changed)
    const answer = isThere ? changed : await answerOf(desktopApi.dictationTemplate.create(form))
    if (answer.success) onSaved()
    else setError(t('tools.templates.saveFailed', { reason: errorText(answer.error, t) }))
  }
  const addField = () => {
    const field = asRow(newTemplateField(fields, t))
    setFields((before) => [...before, field])
    setOutputFormat((before) => addPlaceholder(before, field.id))
  }
  const removeField = ({ row: removed, placeholder }: EditedField) => {
    setFields((before) => before.filter(({ row }) => row !== removed))
    setOutputFormat((before) => removePlaceholder(before, placeholder))
  }
  const change = (row: number, changes: Partial<EditedField>) =>
    setFields((before) => before.map((field) => (field.row === row ? { ...field, ...changes } : field)))

  return (
    <EditDialog
      title={t(template ? 'template.edit' : 'template.create')}
      size="xl"
      canSave={canSave}
      error={error}
      save={save}
      onClose={onClose}
    >
      <TextInput
        data-autofocus
        label={t('template.name')}
        value={name}
        onChange={(event) => setName(event.currentTarget.value)}
      />
      <TextInput
        label={t('template.description')}
        value={description}
        onChange={(event) => setDescription(event.currentTarget.value)}
      />
      <fieldset className={classes.fields}>
        <legend>{t('template.fields')}</legend>
        {fields.map((field, index) => (
          <div key={field.row} className={classes.field}>
            <TextInput
              label={t('template.fieldName')}
              value={field.name}
              error={problems[index] !== null}
              onChange={({ currentTarget: { value } }) =>
                change(field.row, { id: value, name: value, ...(!field.hasOwnLabel && { label: value }) })
              }
              onBlur={placeNames}
            />
            <TextInput
              label={t('template.fieldLabel')}
              value={field.label}
              onChange={(event) => change(field.row, { label: event.currentTarget.value, hasOwnLabel: true })}
            />
            <TextInput
              label={t('template.fieldPrompt')}
              value={field.promptText}
              onChange={(event) => change(field.row, { promptText: event.currentTarget.value })}
            />
            <IconButton
              label={t('tools.templates.removeField', { n: index + 1 })}
              disabled={fields.length === 1}
              onClick={() => removeField(field)}
            >
              <IconTrash size={16} />
            </IconButton>
          </div>
        ))}
        <PhysicalButton size="sm" leftSection={<IconPlus size={14} />} onClick={addField}>
          {t('template.addField')}
        </PhysicalButton>
      </fieldset>
      <Textarea
        label={t('template.outputFormat')}
        description={t('template.outputHelperText')}
        inputWrapperOrder={['label', 'input', 'description']}
        autosize
        minRows={3}
        maxRows={10}
        value={outputFormat}
        onChange={(event) => setOutputFormat(event.currentTarget.value)}
      />
    </EditDialog>
  )
}
