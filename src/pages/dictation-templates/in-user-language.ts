import type { DictationTemplate } from '../../shared/dictation/templates.ts'

/** A preset as the user reads it, unless it was changed: then the words are the user's own. */
export function inUserLanguage(template: DictationTemplate, t: (key: string) => string): DictationTemplate {
  const { id, isBuiltin, createdAt, updatedAt } = template
  if (!isBuiltin || updatedAt !== createdAt) return template
  const key = `template.${id}`
  return {
    ...template,
    name: t(key),
    description: t(`${key}.desc`),
    fields: template.fields.map((field) => ({
      ...field,
      label: t(`${key}.${field.id}`),
      promptText: t(`${key}.${field.id}.prompt`),
    })),
  }
}
