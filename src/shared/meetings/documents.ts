const MEETING_TEMPLATE_TYPES = ['minutes', 'report', 'idea-note', 'mindmap', 'custom'] as const
export type MeetingTemplateType = (typeof MEETING_TEMPLATE_TYPES)[number]

/** As the menus offer them. Each needs a name in the catalogues and a way to be written. */
export const MEETING_DOCUMENT_FORMATS = ['md', 'txt', 'pdf', 'docx'] as const
export type MeetingDocumentFormat = (typeof MEETING_DOCUMENT_FORMATS)[number]

export interface MeetingDocTemplateDraft {
  name: string
  description: string
  systemPrompt: string
}

/** How a language model is to make a document of a meeting. */
export interface MeetingDocTemplate extends MeetingDocTemplateDraft {
  id: string
  templateType: MeetingTemplateType
  isBuiltin: boolean
  createdAt: number
  updatedAt: number
}

export interface MeetingDocument {
  id: string
  sessionId: string
  templateType: MeetingTemplateType
  title: string
  /** Markdown. */
  content: string
  promptUsed: string | null
  llmModel: string | null
  llmLatencyMs: number | null
  createdAt: number
  updatedAt: number
}

export interface DocumentRequest {
  sessionId: string
  templateId: string
  /** Takes the place of the template's prompt. */
  customPrompt?: string
  customTitle?: string
}
