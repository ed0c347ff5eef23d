/** What was typed. The rest is as the record has it, which another device may change meanwhile. */
interface EditDraft {
  title?: string
  text?: string
}

/** Edits that were neither saved nor dropped, by record: another row or page may have been opened meanwhile. */
const drafts = new Map<string, EditDraft>()

export const editDraft = (recordId: string): EditDraft | undefined => drafts.get(recordId)
export const keepEditDraft = (recordId: string, draft: EditDraft): void => void drafts.set(recordId, draft)
export const dropEditDraft = (recordId: string): void => void drafts.delete(recordId)
