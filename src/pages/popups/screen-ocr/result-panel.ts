import { element } from '../page.ts'

const panel = element('result')
const body = element('result-body')
const copy = element<HTMLButtonElement>('result-copy')

/** Rises with every opening, so that a late answer doesn't land under another title. */
let opening = 0

/** Opens the panel with a waiting text; the answer fills it, unless the panel was closed or used anew. */
export function openResult(title: string, waiting: string): (text: string, isError: boolean) => void {
  const own = ++opening
  element('result-title').textContent = title
  body.textContent = waiting
  body.className = 'is-waiting'
  copy.disabled = true
  panel.hidden = false
  return (text, isError) => {
    if (panel.hidden || own !== opening) return
    body.textContent = text
    body.className = isError ? 'is-error' : ''
    copy.disabled = isError
  }
}

export function closeResult(): void {
  panel.hidden = true
}

export function resultText(): string {
  return body.textContent
}

export function isFocusInResult(): boolean {
  return !panel.hidden && panel.contains(document.activeElement)
}
