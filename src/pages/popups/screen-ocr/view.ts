import type { Rectangle } from '../../../shared/popups/placement.ts'
import type { OverlayStrings } from '../../../shared/screen-reading/overlay-messages.ts'
import { detectLinks, selectionHighlightRects } from '../../../shared/screen-reading/text-selection.ts'
import { element, make } from '../page.ts'
import { capture, exportRegion, selectedText, toWindow } from './capture.ts'

const ACTION_BAR_GAP = 10
const EDGE_MARGIN = 8
const RESTING_BOTTOM = 44
const RESTING_BOTTOM_FLIPPED = 60

const stage = element('stage')
const highlights = element('highlights')
const regionFrame = element('region')
const status = element('status')
const toolbar = element('toolbar')
const actions = element('actions')
const hint = element('hint')
const button = (id: string) => element<HTMLButtonElement>(id)

export function textOf(name: keyof OverlayStrings, count?: number): string {
  const text = (count === 1 && capture.texts[`${name}One` as keyof OverlayStrings]) || (capture.texts[name] ?? '')
  return count === undefined ? text : text.replaceAll('{{count}}', () => String(count))
}

/** Every element names the text that it shows. */
export function fillTexts(): void {
  // Nobody sees it, but screen readers say it as the window comes up.
  document.title = textOf('hint')
  for (const part of document.querySelectorAll<HTMLElement>('[data-text]')) {
    part.textContent = textOf(part.dataset.text as keyof OverlayStrings)
  }
  for (const part of document.querySelectorAll<HTMLElement>('[data-label]')) {
    part.title = textOf(part.dataset.label as keyof OverlayStrings)
    // One that shows a text is called by it.
    if (!part.dataset.text) part.ariaLabel = part.title
  }
}

export function fillLanguages(tags: readonly string[], chosen: string): void {
  const list = element<HTMLSelectElement>('language')
  const names = new Intl.DisplayNames(document.documentElement.lang, { type: 'language' })
  const languages = tags.map((tag) => new Option(names.of(tag), tag))
  list.replaceChildren(new Option(textOf('languageAuto'), 'auto'), ...languages)
  list.value = tags.includes(chosen) ? chosen : 'auto'
}

function place(part: HTMLElement, area: Rectangle): void {
  const { x, y, width, height } = toWindow(area)
  part.style.left = `${x}px`
  part.style.top = `${y}px`
  part.style.width = `${width}px`
  part.style.height = `${height}px`
}

/** What follows the mouse; the rest is drawn when the drag ends. */
export function drawSelection(region = capture.region): void {
  const areas = capture.result ? selectionHighlightRects(capture.result, capture.selection) : []
  while (highlights.childElementCount > areas.length) highlights.lastElementChild?.remove()
  while (highlights.childElementCount < areas.length) highlights.append(make('i', ''))
  for (const [index, area] of areas.entries()) place(highlights.children[index] as HTMLElement, area)

  regionFrame.hidden = !region || region.width < 1 || region.height < 1
  if (region && !regionFrame.hidden) place(regionFrame, region)
}

export function render(): void {
  drawSelection()
  drawStatus()
  for (const mode of ['text', 'rect']) {
    const isCurrent = capture.mode === mode
    button(`mode-${mode}`).classList.toggle('active', isCurrent)
    button(`mode-${mode}`).ariaPressed = String(isCurrent)
  }
  drawActions()
  placeActions()
}

export function showWordCursor(isOverWord: boolean): void {
  stage.classList.toggle('is-over-word', isOverWord)
}

function drawStatus(): void {
  status.classList.toggle('is-error', capture.recognitionError !== undefined)
  status.textContent = statusText()
  // A long one is cut.
  status.title = capture.recognitionError ? status.textContent : ''
}

function statusText(): string {
  const { recognitionError, isRecognizing, result, selection } = capture
  if (recognitionError) return recognitionError
  if (isRecognizing) return textOf('statusRecognizing')
  if (!result) return ''
  if (selection.length > 0) return textOf('statusSelected', [...selectedText()].length)
  return result.words.length === 0 ? textOf('statusEmpty') : textOf('statusReady', result.words.length)
}

function drawActions(): void {
  const { result, isSpeaking, isReadingPrecisely } = capture
  const text = selectedText()
  const hasText = text.trim() !== ''
  for (const id of ['copy', 'copy-line', 'translate', 'summarize', 'link']) button(id).disabled = !hasText
  button('precision').disabled = !hasText || isReadingPrecisely
  button('select-all').disabled = !result?.words.length
  const speak = button('speak')
  speak.disabled = !hasText && !isSpeaking
  speak.classList.toggle('on', isSpeaking)
  speak.textContent = textOf(isSpeaking ? 'stopSpeak' : 'speak')
  button('link').textContent = textOf(detectLinks(text).length > 0 ? 'openLink' : 'search')
}

/** Below the selection, else above it, else at the bottom of the window, but never on the toolbar. */
function placeActions(): void {
  const { offsetWidth: width, offsetHeight: height } = actions
  const region = exportRegion()
  const lowest = innerHeight - height
  let left = (innerWidth - width) / 2
  let top = lowest - (isFlipped() ? RESTING_BOTTOM_FLIPPED : region ? EDGE_MARGIN : RESTING_BOTTOM)
  if (region) {
    const area = toWindow(region)
    left = Math.max(EDGE_MARGIN, Math.min(area.x + (area.width - width) / 2, innerWidth - width - EDGE_MARGIN))
    const bar = toolbar.getBoundingClientRect()
    const isFree = (place: number) =>
      place >= EDGE_MARGIN &&
      place <= lowest - EDGE_MARGIN &&
      (place >= bar.bottom || place + height <= bar.top || left >= bar.right || left + width <= bar.left)
    const places = [area.y + area.height + ACTION_BAR_GAP, area.y - height - ACTION_BAR_GAP]
    top = places.find(isFree) ?? top
  }
  actions.style.left = `${Math.round(Math.max(EDGE_MARGIN, left))}px`
  actions.style.top = `${Math.round(Math.max(EDGE_MARGIN, top))}px`
  // Half a line would look out from behind the bar.
  const [bar, line] = [actions.getBoundingClientRect(), hint.getBoundingClientRect()]
  const isCovered = line.top < bar.bottom && line.bottom > bar.top && line.left < bar.right && line.right > bar.left
  hint.style.visibility = isCovered ? 'hidden' : ''
}

// Its texts and the theme come after the first drawing.
new ResizeObserver(placeActions).observe(actions)

const isFlipped = () => document.body.classList.contains('is-flipped')

export function flipToolbar(): void {
  document.body.classList.toggle('is-flipped')
  render()
}
