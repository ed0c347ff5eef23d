import type { DictationTemplate, TemplateField } from '../../../shared/dictation/templates.ts'
import { isRecord } from '../../../shared/is-record.ts'
import type { MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import { getDictationTemplateService } from '../../dictation-templates/dictation-template-service.ts'
import { getMeetingDocTemplateService } from '../../meetings/model-work/meeting-doc-template-service.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent, SyncRemoteError } from '../sync-errors.ts'
import type { ApplyAnswer, PushOutcome, SyncContext, TableAdapter } from '../sync-types.ts'
import { beginning, choice, requiredText, STAYS_HERE, text, textOr } from './columns.ts'
import { receiveRow } from './receive-row.ts'
import { outcomeOf } from './send-rows.ts'
import { syncedRows, toRemote } from './synced-rows.ts'
import { isUuid, num, str } from './values.ts'

const KINDS = ['dictation', 'meeting_document'] as const
const NOT_FOUND = 'P0002'

/** A template of either kind, without the fields of the other. */
type Template = Pick<DictationTemplate, 'id' | 'name' | 'description' | 'isBuiltin' | 'createdAt' | 'updatedAt'> & {
  kind: (typeof KINDS)[number]
} & NullIfOther<Omit<DictationTemplate, keyof MeetingDocTemplate> & Omit<MeetingDocTemplate, keyof DictationTemplate>>

type NullIfOther<Fields> = { [Field in keyof Fields]: Fields[Field] | null }

const rows = syncedRows<Template>(
  'user_templates',
  {
    kind: { ...choice('template_kind', KINDS), sent: 'once' },
    name: requiredText('name'),
    description: textOr('description', ''),
    fields: { name: 'fields', receive: parseFields, send: (fields) => sanitizeFields(fields ?? []) },
    outputFormat: text('output_format'),
    systemPrompt: text('system_prompt'),
    templateType: STAYS_HERE,
    isBuiltin: STAYS_HERE,
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => ownTemplates().filter(({ id }) => ids.includes(id)),
)

export const userTemplatesAdapter: TableAdapter = {
  entity: 'user_templates',
  filters: [{ column: 'is_builtin', op: 'eq', value: false }],
  rows,
  listLocalVersions: () => ownTemplates().map(({ id, updatedAt }) => ({ id, updatedAt })),
  hasLocal: (id) => ownTemplates().some((template) => template.id === id),
  async push(context, ids) {
    const failure = await outcomeOf(() => receiveFirst(context, ids.filter(isUuid)))
    assertCurrent(context)
    const outcomes = new Map<string, PushOutcome['error']>(ids.map((id) => [id, failure]))
    for (const template of failure ? [] : rows.read(ids))
      outcomes.set(template.id, await sendTemplate(context, template))
    return [...outcomes].map(([id, error]) => ({ id, error }))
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
  applyRemote: receive,
  deleteLocal(id) {
    const removed = [getDictationTemplateService().removeRemote(id), getMeetingDocTemplateService().removeRemote(id)]
    return removed.includes(true)
  },
}

function receive(row: RemoteRow): ApplyAnswer {
  return receiveRow(rows, row, {
    refuse({ kind, fields, outputFormat, systemPrompt }, stored) {
      if (row.is_builtin === true || (stored && stored.kind !== kind)) return false
      const isWhole = kind === 'dictation' ? fields && outputFormat !== null : systemPrompt !== null
      return isWhole ? undefined : false
    },
    put(values, stored, isNews) {
      if (isNews) store({ ...stored, ...values } as Template)
    },
  })
}

/** The server takes only whole templates, which would write over what other devices have changed of them since. */
async function receiveFirst({ remote, userId, reportNews }: SyncContext, ids: readonly string[]): Promise<void> {
  const found = await remote.selectWhere('user_templates', userId, [{ column: 'id', op: 'in', value: ids }])
  for (const row of found) if (receive(row) === true) reportNews('user_templates')
}

async function sendTemplate(context: SyncContext, template: Template): Promise<PushOutcome['error']> {
  const value = toRemote(template, rows.fields)
  const error = await outcomeOf(() =>
    context.remote.rpc('sync_upsert_user_template_v1', {
      p_id: template.id,
      p_template_kind: value.template_kind,
      p_name: value.name,
      p_description: value.description,
      p_fields: value.fields,
      p_output_format: value.output_format,
      p_system_prompt: value.system_prompt,
    }),
  )
  assertCurrent(context)
  // The id belongs to another account, which no later try changes.
  return error?.code === NOT_FOUND ? new SyncRemoteError(error.message, error.code, false) : error
}

function ownTemplates(): Template[] {
  const all: Template[] = [
    ...getDictationTemplateService()
      .getAll()
      .map((template) => ({ ...template, kind: 'dictation' as const, systemPrompt: null, templateType: null })),
    ...getMeetingDocTemplateService()
      .getAll()
      .map((template) => ({ ...template, kind: 'meeting_document' as const, fields: [], outputFormat: null })),
  ]
  return all.filter(({ id, isBuiltin }) => !isBuiltin && isUuid(id))
}

function store({ kind, fields, outputFormat, systemPrompt, ...common }: Template): void {
  const { templateType: _, ...template } = { ...common, isBuiltin: false }
  if (kind === 'dictation') {
    getDictationTemplateService().applyRemote({
      ...template,
      fields: fields ?? [],
      outputFormat: outputFormat ?? '',
    })
  } else {
    getMeetingDocTemplateService().applyRemote({
      ...template,
      templateType: 'custom',
      systemPrompt: systemPrompt ?? '',
    })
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
