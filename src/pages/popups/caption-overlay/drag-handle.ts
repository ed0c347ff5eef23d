import { element, send } from '../page.ts'

const SHOWN_MS = 1500

const handle = element('handle')
let hideTimer = 0
let isDragging = false

export function nameHandle(text: string) {
  handle.textContent = text
}

// The strip lets clicks through and yet sees the pointer move.
document.addEventListener('mousemove', () => {
  handle.classList.add('is-shown')
  hideSoon()
})

function hideSoon() {
  window.clearTimeout(hideTimer)
  hideTimer = window.setTimeout(() => {
    if (isDragging) hideSoon()
    else handle.classList.remove('is-shown')
  }, SHOWN_MS)
}

handle.addEventListener('mouseenter', () => send('captionPopup:setInteractive', true))
handle.addEventListener('mouseleave', () => {
  if (!isDragging) send('captionPopup:setInteractive', false)
})
handle.addEventListener('dblclick', () => send('captionPopup:resetPosition'))

handle.addEventListener('pointerdown', ({ button, pointerId }) => {
  if (button !== 0) return
  handle.setPointerCapture(pointerId)
  isDragging = true
  handle.classList.add('is-dragging')
  send('captionPopup:dragStart')
})
handle.addEventListener('pointerup', endDrag)
handle.addEventListener('lostpointercapture', endDrag)

function endDrag() {
  if (!isDragging) return
  isDragging = false
  handle.classList.remove('is-dragging')
  // The end of a drag lets clicks through unless the pointer is still here, as for the second one of a double click.
  send('captionPopup:setInteractive', handle.matches(':hover'))
  send('captionPopup:dragEnd')
}
