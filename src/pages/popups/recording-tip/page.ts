/*
 * Shows the state of a dictation in a small tip, from preparing to done or failed. A state change
 * stops the timers, lowers the bars, puts the state on the element and then runs its entry in
 * `ENTER`. During a recording, incoming audio levels are only stored, and an interval draws the
 * bars from the latest one.
 */
import type { TipState, TipStatePayload } from '../../../shared/popups/payloads.ts'
import { formatDurationClockFromSeconds } from '../../../shared/time/duration-clock.ts'
import { announce, element, hear, make, send } from '../page.ts'
import { BAR_COUNT, LOWEST_BAR, levelFrom, nextBarHeights } from './level-bars.ts'

const BARS_INTERVAL_MS = 100
const CLOCK_INTERVAL_MS = 1000

const tip = element('tip')
const clock = element('clock')
const status = element('status')
const partial = element('partial')
const partialText = make('span', '')
partial.append(partialText)

const bars = Array.from({ length: BAR_COUNT }, () => make('span', ''))
element('bars').append(...bars)
/**
 * Kept unrounded, so that each step goes on from the exact height and not from the drawn pixels.
 */
let heights: number[] = []
let level = 0
let barsTimer = 0
let clockTimer = 0
drawBars(bars.map(() => LOWEST_BAR))

const ENTER: Record<TipState, (payload: TipStatePayload) => void> = {
  idle() {},
  preparing({ _i18n }) {
    // The words of the last recording stay in the element until this state clears them.
    setPartial('')
    showHead(_i18n?.tipPreparing ?? '', undefined, _i18n?.tipCancelHint)
  },
  recording({ _i18n }) {
    const startedAt = Date.now()
    // A level left from the last recording would lift the bars before a new one arrives.
    level = 0
    showHead('', _i18n?.tipRecording, _i18n?.tipCancelHint)
    clock.textContent = formatDurationClockFromSeconds(0)
    barsTimer = window.setInterval(() => drawBars(nextBarHeights(heights, level)), BARS_INTERVAL_MS)
    clockTimer = window.setInterval(() => {
      // Measured from the start instead of counted up, so late ticks don't make the clock fall
      // behind.
      clock.textContent = formatDurationClockFromSeconds((Date.now() - startedAt) / 1000)
    }, CLOCK_INTERVAL_MS)
  },
  thinking({ _i18n }) {
    showHead(_i18n?.tipProcessing ?? '', undefined, _i18n?.tipCancelHint)
  },
  done({ _i18n }) {
    element('done-text').textContent = _i18n?.tipInserted ?? ''
  },
  error({ _i18n, errorMessage }) {
    const text = errorMessage || _i18n?.errorDefault || ''
    element('error-text').textContent = text
    announce(text)
  },
}

hear('window:tipStateChanged', (payload) => {
  if (!Object.hasOwn(ENTER, payload.state)) return
  // Has to come before the entry runs: a second "recording" in a row would otherwise overwrite the
  // ids and leave the first two intervals running.
  window.clearInterval(barsTimer)
  window.clearInterval(clockTimer)
  drawBars(bars.map(() => LOWEST_BAR))
  tip.dataset.state = payload.state
  ENTER[payload.state](payload)
})

hear('zared:audioLevel', (payload) => {
  level = levelFrom(payload.level)
})

hear('zared:partialTranscript', ({ text }) => {
  // Words that arrive after the recording has ended are dropped, and an empty text keeps the words
  // already shown.
  if (tip.dataset.state === 'recording' && text) setPartial(text)
})

tip.addEventListener('click', () => {
  if (['preparing', 'recording'].includes(tip.dataset.state ?? '')) send('zared:cancelRecording', {})
})

function showHead(text: string, label: string | undefined, hint: string | undefined) {
  status.textContent = text
  // While recording, the status has no text of its own, so the label names it. Other states must
  // take it off again.
  if (label) status.setAttribute('aria-label', label)
  else status.removeAttribute('aria-label')
  element('hint').textContent = hint || 'Esc'
}

function setPartial(text: string) {
  partialText.textContent = text
  partial.hidden = text === ''
}

function drawBars(next: number[]) {
  heights = next
  for (const [index, bar] of bars.entries()) bar.style.height = `${Math.round(next[index] ?? LOWEST_BAR)}px`
}
