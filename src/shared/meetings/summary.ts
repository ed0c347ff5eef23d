export interface MeetingSummaryResult {
  historyId: string
  summary: string
  decisions: string[]
  actionItems: string[]
  /** The model's whole answer. */
  rawMarkdown: string
  generatedAt: number
}

export interface MeetingSummaryProgress {
  historyId: string
  status: 'generating' | 'done' | 'error'
}
