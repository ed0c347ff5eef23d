import type { TemplateField } from '../../shared/dictation/templates.ts'
import type { Translate } from '../../shared/texts/text-key.ts'

const TEMPLATE_FIELD_ID_PREFIX = 'field'
const GENERATED_ID = new RegExp(`^${TEMPLATE_FIELD_ID_PREFIX}([0-9]+)$`)

/** An output format in which fields have got other names, by their old ones. */
export function renamePlaceholders(outputFormat: string, names: ReadonlyMap<string, string>): string {
  return outputFormat.replace(/\{\{([^}]+)\}\}/g, (placeholder, id: string) => {
    const name = names.get(id)
    return name ? `{{${name}}}` : placeholder
  })
}

/** Each field has a line of its own, unless the user wants it elsewhere. */
export function addPlaceholder(outputFormat: string, id: string): string {
  return `${outputFormat}${outputFormat && !outputFormat.endsWith('\n') ? '\n' : ''}{{${id}}}`
}

export function removePlaceholder(outputFormat: string, id: string): string {
  const placeholder = `{{${id}}}`
  const lines = outputFormat.split('\n').filter((line) => line.trim() !== placeholder)
  return lines.join('\n').replaceAll(placeholder, '')
}

/** Counts on from the largest number in use, since counting the fields would repeat one after a removal. */
function nextTemplateFieldNumber(fields: readonly Pick<TemplateField, 'id'>[]): number {
  return 1 + Math.max(0, ...fields.map(({ id }) => Number(GENERATED_ID.exec(id)?.[1] ?? 0)))
}

export function newTemplateField(existing: readonly Pick<TemplateField, 'id'>[], t: Translate): TemplateField {
  const number = nextTemplateFieldNumber(existing)
  const id = `${TEMPLATE_FIELD_ID_PREFIX}${number}`
  // Fields with names of their own count too: no two are asked for by the same label.
  const label = t('template.newField', { number: Math.max(number, existing.length + 1) })
  return { id, name: id, label, promptText: '', required: true, maxDurationSec: 30 }
}
