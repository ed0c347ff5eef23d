import { Children, Fragment, type ReactNode } from 'react'
import classes from '../../ui/markdown.module.css'

type CitationPart =
  | { type: 'text'; value: string }
  /** The label is the token as written, brackets included. */
  | { type: 'citation'; label: string; timestampMs: number }

export type CitationHandler = (timestampMs: number, label: string) => void

const TOKEN = /\[(?:[0-9]{1,2}:)?[0-9]{1,3}:[0-9]{2}\]/g
const TOKEN_PARTS = /^\[?(?:([0-9]{1,2}):)?([0-9]{1,3}):([0-9]{2})\]?$/

/** The moment that a token such as "[12:34]" or "[1:02:03]" names, or null. */
export function parseCitationTimestampMs(token: string): number | null {
  const [, hours = '0', minutes, seconds] = TOKEN_PARTS.exec(token.trim()) ?? []
  if (minutes === undefined || Number(seconds) >= 60) return null
  return (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000
}

export function splitTextWithCitations(text: string): CitationPart[] {
  const parts: CitationPart[] = []
  let end = 0
  for (const { 0: label, index } of text.matchAll(TOKEN)) {
    const timestampMs = parseCitationTimestampMs(label)
    if (timestampMs === null) continue
    if (index > end) parts.push({ type: 'text', value: text.slice(end, index) })
    parts.push({ type: 'citation', label, timestampMs })
    end = index + label.length
  }
  if (end < text.length || parts.length === 0) parts.push({ type: 'text', value: text.slice(end) })
  return parts
}

/** Makes the citations in the plain text among the children into buttons. */
export function renderChildrenWithCitations(children: ReactNode, onCitation: CitationHandler): ReactNode {
  return Children.map(children, (child) => {
    if (typeof child !== 'string') return child
    const parts = splitTextWithCitations(child)
    if (parts.every(({ type }) => type === 'text')) return child
    let position = 0
    return parts.map((part) => {
      const key = position
      position += part.type === 'text' ? part.value.length : part.label.length
      if (part.type === 'text') return <Fragment key={key}>{part.value}</Fragment>
      return <CitationButton key={key} {...part} onCitation={onCitation} />
    })
  })
}

interface CitationButtonProps {
  label: string
  timestampMs: number
  onCitation: CitationHandler
}

function CitationButton({ label, timestampMs, onCitation }: CitationButtonProps) {
  return (
    <button
      type="button"
      className={classes.citation}
      onClick={(event) => {
        event.stopPropagation()
        onCitation(timestampMs, label)
      }}
    >
      {label}
    </button>
  )
}
