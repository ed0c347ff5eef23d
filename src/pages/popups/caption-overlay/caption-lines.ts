/*
 * Keeps the lines of the caption overlay: finished ones that fade out by themselves, at most one
 * partial line, and a status line shown only when there is neither. A finished line replaces the
 * partial one and the status, and the oldest lines go once there are more than configured. The
 * settings are shared in `config`, from which a new line takes its font size and the delay before
 * it fades.
 */
import type {
  CaptionDelta,
  CaptionOverlayConfig,
  CaptionSegment,
  CaptionSegmentUpdate,
} from '../../../shared/captions/captions.ts'
import { element, make } from '../page.ts'

const FADE_MS = 500

interface Line {
  id: string
  shown: HTMLElement
  /**
   * First the timer that starts the fade, then the one that removes the line, so clearing it stops
   * whichever is pending.
   */
  timer: number
}

const block = element('lines')
const config = { fontSize: 18, maxLines: 3, autoClearMs: 5000 }
/** The finished lines, oldest first. */
let lines: Line[] = []
let partial: HTMLElement | undefined
let status: HTMLElement | undefined

/** Of the older lines, one that fits only in part would be a sliver at the edge. */
function hideCutLines() {
  for (const line of block.querySelectorAll<HTMLElement>('.line')) {
    // Hidden lines keep their space, so the others don't move. The newest stays visible even when
    // it is too tall by itself.
    line.style.visibility = line.offsetTop < 0 && line !== block.lastElementChild ? 'hidden' : ''
  }
}
// Only changes of children are observed, so the style set by the callback doesn't call it again. A
// new font size isn't noticed either, which is why `configureLines` calls it directly.
new MutationObserver(hideCutLines).observe(block, { childList: true, subtree: true })

export function showLine({ id, text }: CaptionSegment) {
  if (typeof text !== 'string') return
  removePartial()
  removeStatus()
  const line: Line = { id, shown: place(make('p', 'line', text)), timer: 0 }
  line.timer = window.setTimeout(() => {
    line.shown.classList.add('is-fading')
    line.timer = window.setTimeout(() => remove(line), FADE_MS)
  }, config.autoClearMs)
  lines.push(line)
  // With 5 lines and a maximum of 3, the first 2 go; with 3 or fewer the slice is empty.
  for (const oldest of lines.slice(0, -config.maxLines)) remove(oldest)
}

/** The line that is still being recognised; only its stable part is sure. */
export function showPartial({ text, stable, isFinal }: CaptionDelta) {
  if (isFinal) {
    removePartial()
    return
  }
  removeStatus()
  partial ??= place(make('p', 'line is-partial'))
  const whole = text || ''
  // For "good mor" with the stable part "good ", only "mor" is tentative. A stable part that
  // doesn't begin the text is ignored.
  const sure = stable && whole.startsWith(stable) ? stable : ''
  partial.replaceChildren(sure, make('span', 'tentative', whole.slice(sure.length)))
}

export function rewriteLine({ id, text }: CaptionSegmentUpdate) {
  // A line that is already gone is not brought back, and a rewritten one keeps its old timer.
  const shown = lines.find((line) => line.id === id)?.shown
  if (!shown || typeof text !== 'string') return
  shown.textContent = text
  shown.classList.remove('is-refined')
  // Read, so that the highlight starts anew.
  void shown.offsetWidth
  shown.classList.add('is-refined')
}

/** Only while there is no line to look at. */
export function showStatus(text: string) {
  if (!text || lines.length > 0 || partial) return
  status ??= place(make('p', 'line is-status'))
  status.style.fontSize = `${config.fontSize}px`
  status.textContent = text
}

export function configureLines({ fontSize, opacity, maxLines, autoClearMs }: Partial<CaptionOverlayConfig>) {
  if (Number.isFinite(fontSize)) config.fontSize = Number(fontSize)
  // A maximum of 0 would remove nothing, because `slice(0, -0)` is empty.
  if (Number.isFinite(maxLines) && Number(maxLines) >= 1) config.maxLines = Number(maxLines)
  if (Number.isFinite(autoClearMs) && Number(autoClearMs) >= 0) config.autoClearMs = Number(autoClearMs)
  if (Number.isFinite(opacity)) block.style.setProperty('--opacity', String(opacity))
  for (const line of [...lines.map(({ shown }) => shown), partial]) {
    if (line) line.style.fontSize = `${config.fontSize}px`
  }
  hideCutLines()
}

export function clearLines() {
  for (const line of lines) window.clearTimeout(line.timer)
  lines = []
  partial = undefined
  status = undefined
  block.replaceChildren()
}

function place(line: HTMLElement): HTMLElement {
  line.style.fontSize = `${config.fontSize}px`
  block.append(line)
  return line
}

function remove(line: Line) {
  window.clearTimeout(line.timer)
  line.shown.remove()
  lines = lines.filter((other) => other !== line)
}

function removePartial() {
  partial?.remove()
  partial = undefined
}

function removeStatus() {
  status?.remove()
  status = undefined
}
