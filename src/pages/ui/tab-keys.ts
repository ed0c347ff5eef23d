import type { KeyboardEvent } from 'react'
import { isImeComposingEvent } from './typing-target.ts'

/** For a tab list: the arrow keys, Home and End go to another tab and choose it. */
export function walkTabs(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  const index = tabs.indexOf(event.target as HTMLElement)
  const last = tabs.length - 1
  const next = {
    ArrowRight: index === last ? 0 : index + 1,
    ArrowDown: index === last ? 0 : index + 1,
    ArrowLeft: index === 0 ? last : index - 1,
    ArrowUp: index === 0 ? last : index - 1,
    Home: 0,
    End: last,
  }[event.key]
  if (index < 0 || next === undefined) return
  event.preventDefault()
  tabs[next]?.focus()
  tabs[next]?.click()
}

/** For a list below a search field: the arrow keys go from the field to the rows and between them. */
export function walkRows(event: KeyboardEvent<HTMLElement>): void {
  if ((event.key !== 'ArrowDown' && event.key !== 'ArrowUp') || isImeComposingEvent(event)) return
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input[type="search"], li > button:first-child')]
  const index = stops.indexOf(event.target as HTMLElement)
  if (index < 0) return
  event.preventDefault()
  stops[index + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
}
