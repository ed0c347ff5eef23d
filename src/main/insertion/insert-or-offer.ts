import { showResultPopup } from '../windows/result-popup.ts'
import { getTextInsertService, type InsertMethod } from './text-insert-service.ts'

/** Long enough to copy it. */
const OFFERED_MS = 10_000

/** For a text that the user sees nowhere else: what could not be inserted is shown to be copied. */
export async function insertOrOffer(text: string, method?: InsertMethod): Promise<void> {
  try {
    await getTextInsertService().insertText(text, method)
  } catch (thrown) {
    showResultPopup(text, OFFERED_MS)
    throw thrown
  }
}
