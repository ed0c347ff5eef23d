import type { TemplateField } from '../../shared/dictation/templates.ts'
import type { Translate } from '../../shared/texts/text-key.ts'

const TEMPLATE_FIELD_ID_PREFIX = 'field'
const GENERATED_ID = new RegExp(`^${TEMPLATE_FIELD_ID_PREFIX}([0-9]+)$`)

/** Counts on from the largest number in use, since counting the fields would repeat one after a removal. */
function nextTemplateFieldNumber(fields: readonly Pick<TemplateField, 'id'>[]): number {
  return 1 + Math.max(0, ...fields.map(({ id }) => Number(GENERATED_ID.exec(id)?.[1] ?? 0)))
}

export function newTemplateField(existing: readonly Pick<TemplateField, 'id'>[], t: Translate): TemplateField {
  const number = nextTemplateFieldNumber(existing)
  const id = `${TEMPLATE_FIELD_ID_PREFIX}${number}`
  return { id, name: id, label: t('template.newField', { number }), promptText: '', required: true, maxDurationSec: 30 }
}
