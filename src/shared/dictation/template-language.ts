import type { TextKey, Translate } from '../texts/text-key.ts'
import type { DictationTemplate } from './templates.ts'

/** A preset as the user reads it, unless it was changed: then the words are the user's own. */
export function inUserLanguage(template: DictationTemplate, t: Translate): DictationTemplate {
  const { id, isBuiltin, createdAt, updatedAt } = template
  if (!isBuiltin || updatedAt !== createdAt) return template
  const text = (name: string) => t(`template.${id}${name}` as TextKey)
  return {
    ...template,
    name: text(''),
    description: text('.desc'),
    fields: template.fields.map((field) => ({
      ...field,
      label: text(`.${field.id}`),
      promptText: text(`.${field.id}.prompt`),
    })),
  }
}
