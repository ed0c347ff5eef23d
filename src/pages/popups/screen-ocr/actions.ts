/*
 * Carries out what the user can do with a captured piece of the screen, such as copying, saving,
 * translating, reading aloud or searching. Most actions take the selected text or the region from
 * `capture`, send a request and show the outcome in a toast or the result panel. `capture` is
 * shared with the view, so `render` follows the changes made to it here. Its `sessionId` tells
 * after a wait whether an answer still belongs to the current capture.
 */
import type {
  OverlayStrings,
  ScreenOcrAction,
  ScreenOcrErrorKind,
} from '../../../shared/screen-reading/overlay-messages.ts'
import { allWords, detectLinks } from '../../../shared/screen-reading/text-selection.ts'
import { joinSentences } from '../../../shared/texts/join-sentences.ts'
import { send } from '../page.ts'
import { capture, exportRegion, selectedText } from './capture.ts'
import { selectAll as select } from './pointer.ts'
import { request } from './requests.ts'
import { openResult } from './result-panel.ts'
import { showToast } from './toast.ts'
import { render, textOf } from './view.ts'

/** Long enough to read the toast. */
const CLOSE_AFTER_COPY_MS = 420

let closeTimer: ReturnType<typeof setTimeout> | undefined

export function dismiss(): void {
  send('screenOcr:dismiss', {})
}

/**
 * Calls off the closing that a successful copy has scheduled.
 */
export function stayOpen(): void {
  clearTimeout(closeTimer)
}

function errorText({ error: kind = 'export', text }: { error?: ScreenOcrErrorKind; text?: string }): string {
  if (text) return text
  // Builds the name of the text from the kind: "llm" becomes "errorLlm", and no kind at all gives
  // "errorExport". A kind without a text falls back to that one too.
  const name = `error${kind.charAt(0).toUpperCase()}${kind.slice(1)}` as keyof OverlayStrings
  return textOf(name) || textOf('errorExport')
}

/** Says what went wrong; answers whether nothing did. */
async function succeeds(action: ScreenOcrAction): Promise<boolean> {
  const answer = await request(action)
  if (!answer.ok) showToast(errorText(answer), true)
  return answer.ok
}

function closeAfter(toast: string): void {
  showToast(toast)
  // Copying twice leaves only the later closing pending.
  clearTimeout(closeTimer)
  closeTimer = setTimeout(dismiss, CLOSE_AFTER_COPY_MS)
}

export async function copyText(text: string): Promise<void> {
  // Trimmed only for the test: blank text sends no request, while other text is copied with its
  // spaces.
  if (text.trim() && (await succeeds({ type: 'copy-text', text }))) closeAfter(textOf('toastCopied'))
}

export async function copyImage(): Promise<void> {
  if (await succeeds({ type: 'copy-image', rect: exportRegion() })) closeAfter(textOf('toastImageCopied'))
}

export async function save(type: 'save-image' | 'save-pdf'): Promise<void> {
  // Doesn't go through `succeeds`, because the whole answer is needed: a cancelled save is neither
  // an error nor worth a toast.
  const answer = await request({ type, rect: exportRegion() })
  if (!answer.ok) showToast(errorText(answer), true)
  else if (!answer.cancelled) showToast(textOf('toastSaved'))
}

export async function askModel(type: 'translate' | 'summarize'): Promise<void> {
  const text = selectedText()
  if (!text.trim()) return
  // The panel opens at once with the working text, and `fill` later replaces that with the answer
  // or the error.
  const fill = openResult(textOf(type === 'translate' ? 'resultTranslate' : 'resultSummary'), textOf('working'))
  const answer = await request({ type, text })
  // An answer that is ok but has no text is shown as an error of the kind "llm".
  if (answer.ok && answer.text) fill(answer.text, false)
  else fill(errorText(answer.ok ? { error: 'llm' } : answer), true)
}

export async function readPrecisely(): Promise<void> {
  const text = selectedText()
  // The flag keeps a second request from starting while one is under way.
  if (!text.trim() || capture.isReadingPrecisely) return
  const { sessionId } = capture
  capture.isReadingPrecisely = true
  render()
  const fill = openResult(textOf('resultPrecision'), textOf('workingPrecision'))
  const answer = await request({ type: 'refine-text', text, rect: exportRegion() })
  // By now the flag may belong to another capture, so a late answer must neither reset it nor fill
  // the panel.
  if (capture.sessionId !== sessionId) return
  capture.isReadingPrecisely = false
  render()
  if (answer.ok && answer.text) fill(answer.text, false)
  else fill(joinSentences(textOf('errorPrecision'), answer.text), true)
}

export function endSpeaking(): void {
  capture.isSpeaking = false
  render()
}

export async function speakOrStop(): Promise<void> {
  if (capture.isSpeaking) {
    // Ends the speaking state at once, without waiting for the answer to the stop request.
    endSpeaking()
    void request({ type: 'stop-speak' })
    return
  }
  const text = selectedText(true)
  if (!text.trim() || !(await succeeds({ type: 'speak', text }))) return
  // Set only once the request has succeeded, so a failure leaves the next call to try speaking
  // again.
  capture.isSpeaking = true
  render()
}

export async function openLinkOrSearch(): Promise<void> {
  const text = selectedText(true)
  if (!text.trim()) return
  // Only the first link found is opened; without one, the whole text is searched for.
  const [url] = detectLinks(text)
  if (await succeeds(url ? { type: 'open-link', url } : { type: 'search-web', text })) dismiss()
}

export function selectAll(): void {
  if (capture.result) select(allWords(capture.result))
}

export async function chooseLanguage(language: string): Promise<void> {
  const { sessionId } = capture
  // The words, the selection and its anchor belong to the old recognition, so they go before the
  // new one is asked for.
  capture.result = undefined
  capture.isRecognizing = true
  capture.recognitionError = undefined
  capture.anchor = undefined
  capture.selection = []
  render()
  const { ok } = await request({ type: 'set-language', language })
  // After a success `isRecognizing` stays set here; only a failure in the same session ends it and
  // shows the error.
  if (ok || capture.sessionId !== sessionId) return
  capture.isRecognizing = false
  capture.recognitionError = textOf('errorRecognition')
  render()
}
