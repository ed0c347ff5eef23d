/*
 * Shows a result in two steps: "prepare" fills the panel and reports the size it needs, then
 * "show" reveals it and starts the countdown to hiding. The mouse over the panel pauses the
 * countdown, and leaving resumes it.
 */
import type { PopupI18nStrings } from '../../../shared/popups/texts.ts'
import { announce, element, hear, send } from '../page.ts'
import { Countdown } from './countdown.ts'

const AUTO_HIDE_MS = 5000
const COPIED_MS = 2000
/** The panel keeps this distance to each side of its window. */
const MARGIN = 2

const panel = element('result')
const text = element('text')
const copy = element('copy')
const close = element('close')
const countdown = new Countdown(() => send('window:hideResultPopup'))

let texts: Partial<PopupI18nStrings> = {}
let isVisible = false
/**
 * Each prepare remembers its own number, to tell after waiting whether a newer one has begun.
 */
let prepares = 0
let copiedTimer = 0

hear('result:prepare', async (payload) => {
  prepares += 1
  const prepare = prepares
  isVisible = false
  // Drops the countdown of the former result, which could otherwise hide this one.
  countdown.start(0)

  texts = payload._i18n ?? {}
  element('title').textContent = texts.resultTitle ?? ''
  close.title = texts.close ?? ''
  close.setAttribute('aria-label', close.title)
  setCopied(false)
  text.textContent = payload.text ?? ''
  text.scrollTop = 0
  panel.classList.remove('is-visible')

  // By the second frame the text is laid out.
  await nextFrame()
  await nextFrame()
  // The newer prepare measures its own text, so this size would be out of date.
  if (prepare !== prepares) return
  const { width, height } = panel.getBoundingClientRect()
  // Rounded up so that nothing is cut off: a width of 300.2 becomes 301, and 305 with both
  // margins.
  send('result:measured', { width: Math.ceil(width) + 2 * MARGIN, height: Math.ceil(height) + 2 * MARGIN })
})

hear('result:show', ({ autoHideMs }) => {
  isVisible = true
  panel.classList.add('is-visible')
  announce(texts.resultTitle, text.textContent)
  countdown.start(typeof autoHideMs === 'number' ? autoHideMs : AUTO_HIDE_MS)
  // It may have come up under the resting mouse.
  if (panel.matches(':hover')) countdown.pause()
})

panel.addEventListener('mouseenter', () => countdown.pause())
panel.addEventListener('mouseleave', () => {
  // Without the check, leaving a panel that is not shown would start a countdown.
  if (isVisible) countdown.resume()
})

copy.addEventListener('click', () => {
  send('clipboard:copy', text.textContent ?? '')
  // Shown at once, without waiting for an answer; "result:copyFailed" takes it back.
  setCopied(true)
  announce(texts.copied)
  copiedTimer = window.setTimeout(() => setCopied(false), COPIED_MS)
})
hear('result:copyFailed', () => setCopied(false))

close.addEventListener('click', () => {
  countdown.pause()
  send('window:hideResultPopup')
})

function setCopied(isCopied: boolean) {
  // After a second click 1500 ms later, the first timer would otherwise end the new label after
  // only 500 ms.
  window.clearTimeout(copiedTimer)
  copy.classList.toggle('is-copied', isCopied)
  element('copy-label').textContent = (isCopied ? texts.copied : texts.copy) ?? ''
}

function nextFrame(): Promise<number> {
  return new Promise((resolve) => requestAnimationFrame(resolve))
}
