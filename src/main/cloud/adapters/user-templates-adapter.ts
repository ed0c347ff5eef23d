import type { DictationTemplate, TemplateField } from '../../../shared/dictation/templates.ts'
import { isRecord } from '../../../shared/is-record.ts'
import type { MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import { getDictationTemplateService } from '../../dictation-templates/dictation-template-service.ts'
import { getMeetingDocTemplateService } from '../../meetings/meeting-doc-template-service.ts'
import type { RemoteRow } from '../remote-port.ts'
import { SyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, TableAdapter } from '../sync-types.ts'
import { outcomeOf } from './upload.ts'
import { isSameItem, isUuid, ms, num, str } from './values.ts'

type LocalTemplate =
  { kind: 'dictation'; template: DictationTemplate } | { kind: 'meeting_document'; template: MeetingDocTemplate }

const NOT_FOUND = 'P0002'

export const userTemplatesAdapter: TableAdapter = {
  entity: 'user_templates',
  pull: { filters: [{ column: 'is_builtin', op: 'eq', value: false }] },
  listLocalVersions: () => ownTemplates().map(({ template: { id, updatedAt } }) => ({ id, updatedAt })),
  hasLocal: (id) => findLocalTemplate(id) !== null,
  async push({ remote }, ids) {
    const outcomes: PushOutcome[] = []
    for (const id of ids) {
      const local = findLocalTemplate(id)
      const send = (parameters: RemoteRow) => outcomeOf(() => remote.rpc('sync_upsert_user_template_v1', parameters))
      const failure = local && (await send(templateToRpcParams(local)))
      outcomes.push({ id, error: failure && templateUpsertError(failure) })
    }
    return outcomes
  },
  async pushDeletes({ remote }, ids) {
    const outcomes: PushOutcome[] = []
    for (const id of ids) {
      const isKnown = isUuid(id)
      const error = isKnown ? await outcomeOf(() => remote.rpc('sync_delete_user_template_v1', { p_id: id })) : null
      outcomes.push({ id, error })
    }
    return outcomes
  },
  applyRemote(row) {
    const { id } = row
    const name = str(row.name)
    if (!isUuid(id) || name === null || row.is_builtin === true) return false
    const updatedAt = ms(row.updated_at, Date.now())
    const common = {
      id,
      name,
      description: str(row.description) ?? '',
      isBuiltin: false,
      createdAt: ms(row.created_at, updatedAt),
      updatedAt,
    }
    if (row.template_kind === 'dictation') {
      const fields = parseFields(row.fields)
      const outputFormat = str(row.output_format)
      if (!fields || outputFormat === null) return false
      return applyIfNew(getDictationTemplateService(), { ...common, fields, outputFormat })
    }
    const systemPrompt = str(row.system_prompt)
    if (row.template_kind !== 'meeting_document' || systemPrompt === null) return false
    return applyIfNew(getMeetingDocTemplateService(), { ...common, templateType: 'custom', systemPrompt })
  },
  deleteLocal(id) {
    const removed = [getDictationTemplateService().removeRemote(id), getMeetingDocTemplateService().removeRemote(id)]
    return removed.includes(true)
  },
}

interface TemplateService<Template> {
  getById(id: string): Template | null
  applyRemote(template: Template): void
}

function applyIfNew<Template extends { id: string; createdAt: number; updatedAt: number }>(
  service: TemplateService<Template>,
  template: Template,
): boolean {
  if (isSameItem(service.getById(template.id), template)) return false
  service.applyRemote(template)
  return true
}

function findLocalTemplate(id: string): LocalTemplate | null {
  return ownTemplates().find(({ template }) => template.id === id) ?? null
}

/** The id belongs to another account where it isn't found, which no later try changes. */
function templateUpsertError(failure: SyncRemoteError): SyncRemoteError {
  return failure.code === NOT_FOUND ? new SyncRemoteError(failure.message, failure.code, false) : failure
}

function ownTemplates(): LocalTemplate[] {
  const all: LocalTemplate[] = [
    ...getDictationTemplateService()
      .getAll()
      .map((template) => ({ kind: 'dictation' as const, template })),
    ...getMeetingDocTemplateService()
      .getAll()
      .map((template) => ({ kind: 'meeting_document' as const, template })),
  ]
  return all.filter(({ template }) => !template.isBuiltin && isUuid(template.id))
}

function templateToRpcParams({ kind, template }: LocalTemplate): RemoteRow {
  return {
    p_id: template.id,
    p_template_kind: kind,
    p_name: template.name,
    p_description: template.description,
    p_fields: kind === 'dictation' ? sanitizeFields(template.fields) : [],
    p_output_format: kind === 'dictation' ? template.outputFormat : null,
    p_system_prompt: kind === 'dictation' ? null : template.systemPrompt,
  }
}

function sanitizeFields(fields: readonly TemplateField[]): TemplateField[] {
  return fields.map(({ id, name, label, promptText, required, maxDurationSec }) => ({
    id,
    name,
    label,
    promptText,
    required,
    maxDurationSec: Math.round(maxDurationSec),
  }))
}

function parseFields(value: unknown): TemplateField[] | null {
  if (!Array.isArray(value)) return null
  const fields = value.map(parseField)
  return fields.every((field) => field !== null) ? fields : null
}

function parseField(value: unknown): TemplateField | null {
  if (!isRecord(value)) return null
  const [id, name, label, promptText] = [value.id, value.name, value.label, value.promptText].map(str)
  const maxDurationSec = num(value.maxDurationSec)
  if (id == null || name == null || label == null || promptText == null || maxDurationSec === null) return null
  return { id, name, label, promptText, required: value.required === true, maxDurationSec }
}
