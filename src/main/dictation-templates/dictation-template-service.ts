import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { withoutFullStop } from '../../shared/dictation/joined-text.ts'
import { inUserLanguage } from '../../shared/dictation/template-language.ts'
import {
  type DictationTemplate,
  type DictationTemplateDraft,
  findTemplateFieldIdProblem,
  isWithinLine,
  renderTemplateOutput,
  type TemplateField,
  type TemplateFieldCompleted,
  type TemplateSessionCompleted,
  type TemplateSessionState,
} from '../../shared/dictation/templates.ts'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type { CollectionFactory } from '../data/account-scoped-list.ts'
import { readLegacyList } from '../data/legacy-list.ts'
import { PresetList } from '../data/preset-list.ts'
import { changedFields, syncQueue } from '../data/sync-queue.ts'
import { insertOrOffer } from '../insertion/insert-or-offer.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getI18n } from '../texts/translator.ts'
import { builtinTemplates } from './builtin-templates.ts'
import { registerZaredTextSink } from './voice-text-routing.ts'

const SYNC_ENTITY = 'user_templates'

const log = getLogger('DictationTemplateService')

interface TemplateEvents {
  'session-state-changed': [TemplateSessionState | null]
  'field-completed': [TemplateFieldCompleted]
  'session-completed': [TemplateSessionCompleted]
}

interface TemplateOutput {
  deliver(text: string): Promise<void>
}

/** A filled form is inserted the way a finished dictation is. */
const textInsertTemplateOutputPort: TemplateOutput = {
  async deliver(text) {
    if (text && configGet('autoInsert')) await insertOrOffer(text, configGet('insertMethod'))
  },
}

interface RunningSession {
  state: Omit<TemplateSessionState, 'fieldValues'>
  values: Map<string, string>
}

const notFound = (id: string) => new VyraError(ErrorCode.TemplateNotFound, `Template not found: ${id}`)

/** Small forms that are filled by dictating one field after another. */
export class DictationTemplateService extends EventEmitter<TemplateEvents> {
  readonly #output: TemplateOutput
  readonly #templates: PresetList<DictationTemplate>
  readonly #release: (() => void)[]
  #session: RunningSession | null = null

  constructor(options: { factory?: CollectionFactory; output?: TemplateOutput } = {}) {
    super()
    this.#output = options.output ?? textInsertTemplateOutputPort
    this.#templates = new PresetList({
      name: 'dictation-templates',
      failures: { open: 'Template store open failed', save: 'Template save failed' },
      presets: builtinTemplates,
      readLegacy: () => readLegacyList<DictationTemplate>('dictation-templates'),
      factory: options.factory,
    })
    this.#release = [
      this.#templates.followAccount({ onLeaving: () => this.cancelSession() }),
      registerZaredTextSink(({ text }) => this.consumeDictatedText(text)),
    ]
  }

  getAll(): DictationTemplate[] {
    return [...this.#templates.items]
  }

  getById(id: string): DictationTemplate | null {
    return this.#templates.find(id) ?? null
  }

  create({ name, description, fields, outputFormat }: DictationTemplateDraft): DictationTemplate {
    assertValidFieldIds(fields)
    const now = Date.now()
    const created: DictationTemplate = {
      id: randomUUID(),
      name,
      description,
      fields,
      outputFormat,
      isBuiltin: false,
      createdAt: now,
      updatedAt: now,
    }
    this.#templates.put(created)
    syncQueue.pushOne(SYNC_ENTITY, created.id, [])
    return created
  }

  update({ id, ...changes }: { id: string } & Partial<DictationTemplateDraft>): DictationTemplate {
    if (changes.fields) assertValidFieldIds(changes.fields)
    const template = this.#templates.find(id)
    if (!template) throw notFound(id)
    const updated: DictationTemplate = {
      ...template,
      name: changes.name ?? template.name,
      description: changes.description ?? template.description,
      fields: changes.fields ?? template.fields,
      outputFormat: changes.outputFormat ?? template.outputFormat,
      updatedAt: Date.now(),
    }
    this.#templates.put(updated)
    if (!updated.isBuiltin) syncQueue.pushOne(SYNC_ENTITY, id, changedFields(template, updated))
    return updated
  }

  delete(id: string): void {
    const template = this.#templates.find(id)
    if (!template) throw notFound(id)
    if (template.isBuiltin) throw new VyraError(ErrorCode.TemplateInvalidFormat, 'Cannot delete builtin template')
    this.removeRemote(id)
    syncQueue.pushDelete(SYNC_ENTITY, id)
  }

  /** A change that came from another device: stored, but not sent back. */
  applyRemote(template: DictationTemplate): void {
    this.#templates.putRemote(template)
  }

  removeRemote(id: string): boolean {
    if (!this.#templates.removeOwn(id)) return false
    if (this.#session?.state.templateId === id) this.cancelSession()
    return true
  }

  getSessionState(): TemplateSessionState | null {
    const session = this.#session
    return session && { ...session.state, fieldValues: Object.fromEntries(session.values) }
  }

  startSession(templateId: string): void {
    if (this.#session) {
      throw new VyraError(ErrorCode.TemplateSessionAlreadyActive, 'Template session already active')
    }
    const template = this.#templates.find(templateId)
    if (!template) throw notFound(templateId)
    const [currentField] = template.fields
    if (!currentField) throw new VyraError(ErrorCode.TemplateInvalidFormat, 'Template has no fields')
    this.#session = {
      values: new Map(),
      state: {
        templateId,
        templateName: template.name,
        state: 'field-prompting',
        currentFieldIndex: 0,
        totalFields: template.fields.length,
        currentField,
      },
    }
    this.#publishState()
    log.info(`Template session started: ${templateId}`)
  }

  /** Takes a finished dictation while a field waits for one; answers whether it did. */
  consumeDictatedText(text: string): boolean {
    const value = text.trim()
    if (this.#session?.state.state !== 'field-prompting' || !value) return false
    const { templateId, currentField } = this.#session.state
    const outputFormat = this.#templates.find(templateId)?.outputFormat ?? ''
    this.setFieldValue(currentField.id, isWithinLine(currentField.id, outputFormat) ? withoutFullStop(value) : value)
    return true
  }

  setFieldValue(fieldId: string, value: string): void {
    const session = this.#session
    if (!session) throw new VyraError(ErrorCode.TemplateSessionNotActive, 'No active template session')
    const { state, values } = session
    const template = this.#templates.find(state.templateId)
    if (!template) throw new VyraError(ErrorCode.TemplateNotFound, 'Session template not found')
    values.set(fieldId, value)
    const nextField = template.fields[state.currentFieldIndex + 1] ?? null
    const completed = { fieldId, fieldName: state.currentField.name, value, nextField }
    safeSendToRenderer('dictationTemplate:fieldCompleted', completed)
    this.emit('field-completed', completed)
    if (nextField) this.#awaitField(session, nextField)
    else this.#complete(session, template)
  }

  cancelSession(): void {
    if (!this.#session) return
    log.info('Template session cancelled')
    this.#session = null
    this.#publishState()
  }

  dispose(): void {
    for (const release of this.#release) release()
    this.cancelSession()
    this.removeAllListeners()
  }

  #awaitField(session: RunningSession, currentField: TemplateField): void {
    session.state = { ...session.state, currentField, currentFieldIndex: session.state.currentFieldIndex + 1 }
    this.#publishState()
  }

  #complete(session: RunningSession, template: DictationTemplate): void {
    session.state = { ...session.state, state: 'completing' }
    this.#publishState()
    const spoken = [...session.values.values()]
    const { outputFormat } = inUserLanguage(template, getI18n(configGet('language')).t)
    const filled = renderTemplateOutput(outputFormat, session.values)
    // A format that names none of its fields must not lose what was said.
    const outputText = spoken.some((text) => filled.includes(text)) ? filled : spoken.join('\n')
    const completed = { templateId: template.id, outputText, fieldValues: Object.fromEntries(session.values) }
    safeSendToRenderer('dictationTemplate:sessionCompleted', completed)
    this.emit('session-completed', completed)
    this.#session = null
    log.info(`Template session completed: ${template.id}`)
    this.#output.deliver(outputText).catch((thrown) => log.warn(`Template output delivery failed: ${causeOf(thrown)}`))
  }

  #publishState(): void {
    const state = this.getSessionState()
    safeSendToRenderer('dictationTemplate:sessionStateChanged', state)
    this.emit('session-state-changed', state)
  }
}

function assertValidFieldIds(fields: readonly TemplateField[]): void {
  const found = findTemplateFieldIdProblem(fields)
  if (!found) return
  throw new VyraError(
    ErrorCode.TemplateInvalidFormat,
    found.problem === 'empty'
      ? `Template field ${found.index + 1} has an empty id`
      : `Template field id is not unique: ${found.id}`,
  )
}

let service: DictationTemplateService | undefined

export function getDictationTemplateService(): DictationTemplateService {
  service ??= new DictationTemplateService()
  return service
}
