import type { TextKey, Translate } from '../texts/text-key.ts'
import type { DictationTemplate } from './templates.ts'

/** A preset as the user reads it, unless it was changed: then the words are the user's own. */
export function inUserLanguage(template: DictationTemplate, t: Translate): DictationTemplate {
  const { id, isBuiltin, createdAt, updatedAt } = template
  if (!isBuiltin || updatedAt !== createdAt) return template
  const text = (name: string) => t(`template.${id}${name}` as TextKey)
  const outputFormat = template.fields.reduce((format, field) => {
    const label = text(`.${field.id}`)
    return label === field.label ? format : withHeading(format, field.id, label)
  }, template.outputFormat)
  return {
    ...template,
    name: text(''),
    description: text('.desc'),
    fields: template.fields.map((field) => ({
      ...field,
      label: text(`.${field.id}`),
      promptText: text(`.${field.id}.prompt`),
    })),
    outputFormat,
  }
}

/** Exchanges the words before a field's slot, on its line or as the heading above. */
function withHeading(format: string, fieldId: string, label: string): string {
  const heading = new RegExp(`^(#* ?)[^#{\\n]+(: |\\n)(?=\\{\\{${fieldId}\\}\\})`, 'm')
  return format.replace(heading, (_words, marks: string, end: string) => marks + label + end)
}
