import type { MeetingDocTemplate } from '../../shared/meetings/documents.ts'

/** Without meetings there are no documents to make, and no templates for them. */
const documentTemplates = { getAll: (): MeetingDocTemplate[] => [] }
export function getMeetingDocTemplateService(): typeof documentTemplates {
  return documentTemplates
}
