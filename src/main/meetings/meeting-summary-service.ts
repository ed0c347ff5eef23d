import type { CaptionSessionSummary } from '../../shared/captions/captions.ts'

/** Caption sessions aren't summarised in this version. */
const meetingSummary = {
  async onCaptionSessionSaved(_summary: CaptionSessionSummary): Promise<void> {},
}
export function getMeetingSummaryService(): typeof meetingSummary {
  return meetingSummary
}
