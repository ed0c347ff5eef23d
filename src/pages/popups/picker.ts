import { cutText } from '../../shared/cut-text.ts'
import type { PickerKey } from '../../shared/popups/payloads.ts'
import type { PopupI18nStrings } from '../../shared/popups/texts.ts'
import { announce, element, make } from './page.ts'

export interface PickerRow {
  /** The digit that chooses the row. */
  digit: string
  text: string
  detail?: string | null
  isQuiet?: boolean
  isInUse?: boolean
  /** At the right end. */
  end?: HTMLElement
  choose(): void
}

interface PickerTexts {
  title: string | undefined
  choose: string | undefined
  /** Below the rows when the user has nothing to pick from yet. */
  empty?: string
}

/** Who hears a whole dictation would still listen when the picker closes by itself. */
const HEARD_CHARS = 60

const panel = element('picker')
const list = element('list')
let rows: PickerRow[] = []
let selected = 0
let inUse: string | undefined

export function showRows(next: PickerRow[], { title, choose, empty }: PickerTexts, texts: Partial<PopupI18nStrings>) {
  element('title').textContent = title ?? ''
  element('hint-move').textContent = texts.hintMove ?? ''
  element('hint-choose').textContent = choose ?? ''
  element('hint-pick').textContent = texts.hintPick ?? ''
  element('hint-close').textContent = texts.hintClose ?? ''
  inUse = texts.commandInUse
  rows = next
  list.replaceChildren(...rows.map(drawRow))
  if (empty !== undefined) list.append(make('p', 'empty', empty))
  select(0)
  announce(title, ...selectedWords(), empty)
}

export function fadeIn(): void {
  panel.classList.add('is-shown')
}

export function fadeOut(): void {
  panel.classList.remove('is-shown')
  announce()
}

/** The keys come from the main process, because the window never has the focus. */
export function pressKey(key: PickerKey, dismiss: () => void): void {
  if (key === 'Escape') dismiss()
  else if (key === 'ArrowUp') move(-1)
  else if (key === 'ArrowDown') move(1)
  else if (key === 'Enter') rows[selected]?.choose()
  else rows.find(({ digit }) => digit === key)?.choose()
}

/** The digit of the row at a position from 1 on; later rows are reached with the arrows. */
export function digitOf(position: number): string {
  return position <= 9 ? String(position) : ''
}

function move(step: number) {
  select(selected + step)
  announce(...selectedWords())
}

function selectedWords() {
  const row = rows[selected]
  if (!row) return []
  const beginning = cutText(row.text, HEARD_CHARS)
  const text = beginning === row.text ? beginning : `${beginning}…`
  return [text, row.detail, row.end?.textContent, row.isInUse && inUse]
}

function select(index: number) {
  if (rows.length === 0) {
    list.removeAttribute('aria-activedescendant')
    return
  }
  selected = (index + rows.length) % rows.length
  for (const [position, row] of [...list.querySelectorAll('.row')].entries()) {
    row.setAttribute('aria-selected', String(position === selected))
    if (position !== selected) continue
    list.setAttribute('aria-activedescendant', row.id)
    row.scrollIntoView({ block: 'nearest' })
  }
}

function drawRow({ digit, text, detail, isQuiet, isInUse, end, choose }: PickerRow, index: number): HTMLElement {
  const row = make('div', isQuiet ? 'row is-quiet' : 'row')
  row.id = `row-${index}`
  row.role = 'option'
  const label = make('span', 'text', text)
  if (detail) label.append(make('span', 'detail', detail))
  row.append(make('kbd', 'key', digit), label)
  if (end) row.append(end)
  if (isInUse) {
    row.ariaCurrent = 'true'
    row.append(make('span', 'active-dot'))
  }
  row.addEventListener('click', choose)
  return row
}
