import { wordsInRect } from '../../../shared/screen-reading/recognised-text.ts'
import { shortcutKey } from '../../shortcut-key.ts'
import { element, hear, hearAll, send } from '../page.ts'
import * as act from './actions.ts'
import { capture, forgetCapture, selectedText } from './capture.ts'
import { endDrag, watchPointer } from './pointer.ts'
import { settle, settleAll } from './requests.ts'
import { closeResult, isFocusInResult, resultText } from './result-panel.ts'
import { hideToast } from './toast.ts'
import { fillLanguages, fillTexts, flipToolbar, render } from './view.ts'

const picture = element<HTMLImageElement>('picture')
const language = element<HTMLSelectElement>('language')

function reset(): void {
  // Enter would press the button that had the focus last time.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  settleAll()
  URL.revokeObjectURL(picture.src)
  picture.removeAttribute('src')
  picture.hidden = true
  act.stayOpen()
  hideToast()
  closeResult()
  endDrag()
  forgetCapture()
}

hearAll('screenOcr:session', (session) => {
  reset()
  if (typeof session !== 'object' || session === null) return render()
  const { sessionId, width, height, _i18n: texts } = session
  Object.assign(capture, { sessionId, width, height, texts, isRecognizing: true, mode: 'text' })
  element('speak').hidden = !session.canSpeak
  fillTexts()
  fillLanguages(session.languages, session.language)
  render()
  showPicture(session.image, sessionId)
})

/** The window stays hidden until the picture is there, so that nothing flashes. */
function showPicture(image: Uint8Array, sessionId: string): void {
  const tellReady = () =>
    requestAnimationFrame(() => {
      if (capture.sessionId === sessionId) send('screenOcr:ready', { sessionId })
    })
  picture.src = URL.createObjectURL(new Blob([new Uint8Array(image)], { type: 'image/png' }))
  picture.hidden = false
  // Decoded as well, which a mere load leaves for the first frame.
  picture.decode().then(tellReady, tellReady)
}

hear('screenOcr:recognized', (message) => {
  if (message.sessionId !== capture.sessionId) return
  capture.isRecognizing = false
  if (message.languages.length > 0) fillLanguages(message.languages, language.value)
  if (message.ok) {
    capture.result = message.result
    capture.recognitionError = undefined
    capture.selection = capture.region ? wordsInRect(message.result, capture.region) : []
  } else {
    capture.result = undefined
    capture.selection = []
    capture.recognitionError = message.error
  }
  render()
})

hear('screenOcr:response', settle)
hear('screenOcr:spoken', act.endSpeaking)

const BUTTONS: Record<string, () => unknown> = {
  'mode-text': () => changeMode('text'),
  'mode-rect': () => changeMode('rect'),
  flip: flipToolbar,
  close: act.dismiss,
  copy: () => act.copyText(selectedText()),
  'copy-line': () => act.copyText(selectedText(true)),
  precision: act.readPrecisely,
  translate: () => act.askModel('translate'),
  summarize: () => act.askModel('summarize'),
  speak: act.speakOrStop,
  link: act.openLinkOrSearch,
  'select-all': act.selectAll,
  'copy-image': act.copyImage,
  'save-image': () => act.save('save-image'),
  'save-pdf': () => act.save('save-pdf'),
  'result-close': closeResult,
  'result-copy': () => act.copyText(resultText()),
}
for (const [id, press] of Object.entries(BUTTONS)) {
  const button = element(id)
  button.addEventListener('click', () => {
    // The keys below belong to the page again.
    button.blur()
    press()
  })
}

language.addEventListener('change', () => {
  language.blur()
  void act.chooseLanguage(language.value)
})

function changeMode(mode: 'text' | 'rect'): void {
  capture.mode = mode
  render()
}

/** Answers what a key does; undefined leaves it to the browser. */
function actionFor(event: KeyboardEvent): (() => unknown) | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  const isOnPage = !document.activeElement || document.activeElement === document.body
  const letter = shortcutKey(event)
  if (key === 'Escape') return act.dismiss
  if (key === 'Enter') return isOnPage ? BUTTONS.copy : undefined
  if (ctrlKey || metaKey) {
    if (letter === 'a') return act.selectAll
    if (letter === 's') return BUTTONS['save-image']
    if (letter === 'p') return BUTTONS['save-pdf']
    if (letter !== 'c' || isFocusInResult() || getSelection()?.toString()) return undefined
    return shiftKey ? BUTTONS['copy-line'] : BUTTONS.copy
  }
  if (altKey || !isOnPage) return undefined
  if (letter === 't') return BUTTONS['mode-text']
  return letter === 'r' ? BUTTONS['mode-rect'] : undefined
}

addEventListener('keydown', (event) => {
  const action = capture.sessionId ? actionFor(event) : undefined
  if (!action) return
  event.preventDefault()
  action()
})
addEventListener('resize', render)
watchPointer()
