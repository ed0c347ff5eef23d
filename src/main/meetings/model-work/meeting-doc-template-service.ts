import { randomUUID } from 'node:crypto'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import type { MeetingDocTemplate, MeetingDocTemplateDraft } from '../../../shared/meetings/documents.ts'
import type { CollectionFactory } from '../../data/account-scoped-list.ts'
import { readLegacyList } from '../../data/legacy-list.ts'
import { PresetList } from '../../data/preset-list.ts'
import { changedFields, syncQueue } from '../../data/sync-queue.ts'
import { getLogger } from '../../system/logger.ts'
import { builtinDocumentTemplates, withCurrentBuiltins } from './builtin-document-templates.ts'

const SYNC_ENTITY = 'user_templates'

const log = getLogger('MeetingDocTemplateService')

/** The account's own document templates beside the four that everyone has. */
export class MeetingDocTemplateService {
  readonly #templates: PresetList<MeetingDocTemplate>
  readonly #leaveAccount: () => void

  constructor(factory?: CollectionFactory) {
    this.#templates = new PresetList({
      name: 'meeting-doc-templates',
      failures: { open: 'Template store open failed', save: 'Template save failed' },
      presets: builtinDocumentTemplates,
      combine: withCurrentBuiltins,
      readLegacy: () => readLegacyList<MeetingDocTemplate>('meeting-doc-templates'),
      factory,
      savesLoaded: 'completed',
    })
    this.#leaveAccount = this.#templates.followAccount()
  }

  getAll(): MeetingDocTemplate[] {
    return [...this.#templates.items]
  }

  getById(id: string): MeetingDocTemplate | null {
    return this.#templates.find(id) ?? null
  }

  create({ name, description, systemPrompt }: MeetingDocTemplateDraft): MeetingDocTemplate {
    const now = Date.now()
    const created: MeetingDocTemplate = {
      id: randomUUID(),
      name,
      description,
      templateType: 'custom',
      systemPrompt,
      isBuiltin: false,
      createdAt: now,
      updatedAt: now,
    }
    this.#templates.put(created)
    syncQueue.pushOne(SYNC_ENTITY, created.id, [])
    log.info(`회의 문서 템플릿 생성: ${created.id}`)
    return created
  }

  update({ id, ...changes }: { id: string } & Partial<MeetingDocTemplateDraft>): MeetingDocTemplate {
    const template = this.#findOrThrow(id)
    const updated: MeetingDocTemplate = {
      ...template,
      name: changes.name ?? template.name,
      description: changes.description ?? template.description,
      systemPrompt: changes.systemPrompt ?? template.systemPrompt,
      updatedAt: Date.now(),
    }
    this.#templates.put(updated)
    if (!updated.isBuiltin) syncQueue.pushOne(SYNC_ENTITY, id, changedFields(template, updated))
    log.info(`회의 문서 템플릿 수정: ${id}`)
    return updated
  }

  delete(id: string): void {
    if (this.#findOrThrow(id).isBuiltin) {
      throw new VyraError(ErrorCode.MeetingDocTemplateBuiltinDelete, '빌트인 템플릿은 삭제할 수 없습니다')
    }
    this.#templates.remove(id)
    syncQueue.pushDelete(SYNC_ENTITY, id)
    log.info(`회의 문서 템플릿 삭제: ${id}`)
  }

  /** A change that came from another device: stored, but not sent back. */
  applyRemote(template: MeetingDocTemplate): void {
    this.#templates.putRemote(template)
  }

  removeRemote(id: string): boolean {
    return this.#templates.removeOwn(id)
  }

  dispose(): void {
    this.#leaveAccount()
  }

  #findOrThrow(id: string): MeetingDocTemplate {
    const template = this.#templates.find(id)
    if (!template) throw new VyraError(ErrorCode.MeetingDocTemplateNotFound, `템플릿을 찾을 수 없습니다: ${id}`)
    return template
  }
}

let service: MeetingDocTemplateService | undefined

export function getMeetingDocTemplateService(): MeetingDocTemplateService {
  service ??= new MeetingDocTemplateService()
  return service
}
