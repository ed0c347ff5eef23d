import type { MeetingDocTemplate } from '../../../shared/meetings/documents.ts'
import { getMeetingDocTemplateService } from '../../meetings/meeting-doc-template-service.ts'

interface SyncedTemplates {
  getAll(): MeetingDocTemplate[]
  applyRemote(template: MeetingDocTemplate): void
  removeRemote(id: string): boolean
}

export function meetingTemplates(): SyncedTemplates {
  return { applyRemote() {}, removeRemote: () => false, ...getMeetingDocTemplateService() }
}
