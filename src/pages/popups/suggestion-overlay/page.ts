import type {
  SuggestionCorrection,
  SuggestionKeyHints,
  SuggestionOverlayPayload,
  SuggestionUpdatePayload,
} from '../../../shared/popups/payloads.ts'
import { SUGGESTIONS_SHOWN } from '../../../shared/popups/placement.ts'
import type { PopupI18nStrings } from '../../../shared/popups/texts.ts'
import { announce, element, hear, hearAll, make, send } from '../page.ts'

const TICK_MS = 500
const LEAD_CHARS = 18

const panel = element('panel')
const status = element('status')
const candidateArea = element('candidates')
const footer = element('footer')
const closeButton = element<HTMLButtonElement>('close')

type Content = Omit<SuggestionUpdatePayload, '_keyHints'> & { _keyHints: SuggestionKeyHints | null }
const NOTHING: Content = { candidates: [], activeIndex: 0, targetTotal: 0, _keyHints: null }

let content = NOTHING
let texts: Partial<PopupI18nStrings> = {}
/** Since when the user has been waiting for the first suggestion; 0 when they aren't. */
let waitingSince = 0
let timer: number | undefined
let announced = ''

hear('suggestionPopup:show', (payload: SuggestionOverlayPayload) => {
  texts = payload._i18n ?? texts
  closeButton.ariaLabel = closeButton.title = texts.close ?? ''
  waitingSince = 0
  take(payload)
  panel.classList.add('visible')
})
hear('suggestionPopup:update', take)
hearAll('suggestionPopup:hide', hide)
closeButton.addEventListener('click', () => {
  hide()
  send('suggestionPopup:dismiss')
})

function take(payload: SuggestionUpdatePayload) {
  content = { ...content, ...payload }
  const isWaiting = content.generating === true && content.candidates.length === 0
  if (!isWaiting) waitingSince = 0
  else if (!waitingSince) waitingSince = Date.now()
  const isBusy = content.generating === true || content.warmingUp === true
  window.clearInterval(timer)
  timer = isBusy ? window.setInterval(drawStatus, TICK_MS) : undefined
  draw()
}

function hide() {
  panel.classList.remove('visible')
  window.clearInterval(timer)
  waitingSince = 0
  content = NOTHING
  announced = ''
  announce()
  draw()
}

function draw() {
  const { candidates, partialText } = content
  drawStatus()
  footer.hidden = candidates.length === 0
  if (candidates.length > 0) drawCandidates()
  else candidateArea.replaceChildren(...(partialText ? [streamingRow(partialText)] : []))
}

function drawStatus() {
  const { candidates, generating, warmingUp, notice } = content
  const isWaiting = generating === true && candidates.length === 0
  const isBusy = warmingUp === true || isWaiting
  const isNotice = !isBusy && notice === 'no-suggestion' && candidates.length === 0
  status.hidden = !isBusy && !isNotice
  status.classList.toggle('notice', isNotice)
  const seconds = waitingSince ? Math.max(1, Math.round((Date.now() - waitingSince) / 1000)) : 1
  element('status-text').textContent = isNotice
    ? (texts.suggestionNone ?? '')
    : warmingUp
      ? (texts.suggestionWarming ?? '...')
      : (texts.suggestionGenerating ?? texts.suggestionLoading ?? '...').replace('{{seconds}}', String(seconds))
}

/** Three a page, numbered through. */
function drawCandidates() {
  const { candidates, correction } = content
  const count = candidates.length
  const active = Math.min(Math.max(Math.floor(content.activeIndex) || 0, 0), count - 1)
  const start = active - (active % SUGGESTIONS_SHOWN)
  const shown = candidates.slice(start, start + SUGGESTIONS_SHOWN)
  const rows = shown.map(({ text }, offset) => candidateRow(text, start + offset, start + offset === active))
  candidateArea.replaceChildren(...(correction ? [correctionRow(correction)] : []), ...rows)
  candidateArea.querySelector('.active')?.scrollIntoView({ block: 'nearest' })
  announceOnce(correction && `${texts.suggestionCorrectionLabel} ${correction.to}`, candidates[active]?.text)
  drawProgress(start + 1, start + shown.length, count)
  drawKeyHints()
}

/** More suggestions may come while the same one is chosen. */
function announceOnce(...words: (string | null | undefined)[]) {
  if (announced === words.join()) return
  announced = words.join()
  announce(...words)
}

function row(text: string, index: number): { row: HTMLElement; text: HTMLElement } {
  const made = make('div', 'candidate')
  const words = make('span', 'text', text)
  made.append(make('span', 'number', String(index + 1)), words)
  return { row: made, text: words }
}

function candidateRow(text: string, index: number, isActive: boolean): HTMLElement {
  const made = row(text, index)
  made.row.classList.toggle('active', isActive)
  const lead = content.correction?.to.trimEnd()
  if (lead) {
    const end = lead.length > LEAD_CHARS ? `…${lead.slice(-LEAD_CHARS)}` : lead
    made.text.prepend(make('span', 'lead', end), ' ')
  }
  made.row.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return
    // The focus stays in the field that is being written.
    event.preventDefault()
    send('suggestionPopup:accept', index)
  })
  return made.row
}

function streamingRow(text: string): HTMLElement {
  const made = row(text, 0)
  made.row.classList.add('streaming')
  made.text.append(make('span', 'caret', '▌'))
  return made.row
}

function correctionRow({ from, to, edits }: SuggestionCorrection): HTMLElement {
  const made = make('div', '')
  made.id = 'correction'
  const changes = make('span', 'changes')
  const all = edits.length > 0 ? edits : [{ start: 0, end: from.length, to }]
  for (const [index, edit] of all.entries()) {
    if (index > 0) changes.append(', ')
    changes.append(
      make('s', 'from', from.slice(edit.start, edit.end).trim() || '␣'),
      ' → ',
      make('span', 'to', edit.to || '∅'),
    )
  }
  made.append(make('span', 'label', texts.suggestionCorrectionLabel), changes)
  return made
}

function drawProgress(first: number, last: number, count: number) {
  const { generating, targetTotal, provenance } = content
  const more = (texts.suggestionHintGeneratingMore ?? texts.suggestionHintGenerating ?? '').replace(
    '{{max}}',
    String(targetTotal || count),
  )
  element('progress').replaceChildren(
    `${first}–${last} / ${count}`,
    ...(generating ? [make('span', 'more'), make('span', '', more)] : []),
  )
  const source = provenance?.mode === 'local-memory' ? texts.suggestionSourceMemory : texts.suggestionSourceModel
  element('provenance').textContent = provenance ? (source ?? '') : ''
}

function drawKeyHints() {
  const hints = content._keyHints
  const hint = (className: string, key: string | null, label = '') => {
    if (!key) return []
    const made = make('span', className)
    made.append(make('kbd', 'key', key), label)
    return [made]
  }
  element('keys').replaceChildren(
    ...(hints
      ? [
          ...hint('hint', hints.shared, '+'),
          ...hint('hint', hints.move, texts.suggestionHintMoveLabel),
          ...hint('hint', hints.accept, texts.suggestionHintAcceptLabel),
          ...hint('hint', hints.word, texts.suggestionHintWordLabel),
          ...hint('hint close', hints.close, texts.suggestionHintCloseLabel),
        ]
      : []),
  )
}
