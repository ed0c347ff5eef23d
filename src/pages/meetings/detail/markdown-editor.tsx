import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { placesOf } from '../../../shared/joined-lines.ts'
import { useI18n } from '../../texts/i18n.tsx'
import classes from '../../ui/markdown.module.css'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import type { CitationHandler } from './citations.tsx'
import { MarkdownRenderer } from './markdown-renderer.tsx'

interface MarkdownEditorProps {
  content: string
  onChange: (content: string) => void
  onComposing: (isComposing: boolean) => void
  onCitationClick: CitationHandler
}

export function MarkdownEditor({ content, onChange, onComposing, onCitationClick }: MarkdownEditorProps) {
  const { t } = useI18n()
  const [isEditing, setIsEditing] = useState(false)
  const toggle = (edits: boolean) => (
    <PhysicalButton
      size="sm"
      tone="ghost"
      selected={isEditing === edits}
      aria-pressed={isEditing === edits}
      onClick={() => setIsEditing(edits)}
    >
      {t(edits ? 'meeting.editMode' : 'meeting.previewMode')}
    </PhysicalButton>
  )
  return (
    <div className={classes.editor}>
      <div className={classes.modes}>
        {toggle(false)}
        {toggle(true)}
      </div>
      {isEditing ? (
        <SourceText content={content} onChange={onChange} onComposing={onComposing} />
      ) : (
        <MarkdownRenderer content={content} onCitationClick={onCitationClick} />
      )}
    </div>
  )
}

/** Another computer may change the text while somebody types: the cursor stays where it was, and not at the end. */
function SourceText({ content, onChange, onComposing }: Omit<MarkdownEditorProps, 'onCitationClick'>) {
  const { t } = useI18n()
  const area = useRef<HTMLTextAreaElement>(null)
  const seen = useRef({ text: content, start: 0, end: 0 })
  const look = ({ value: text, selectionStart: start, selectionEnd: end }: HTMLTextAreaElement) => {
    seen.current = { text, start, end }
  }
  useLayoutEffect(() => {
    const { text, start, end } = seen.current
    if (!area.current || text === content) return
    area.current.setSelectionRange(movedPlace(start, text, content), movedPlace(end, text, content))
    look(area.current)
  })
  const latestOnComposing = useRef(onComposing)
  latestOnComposing.current = onComposing
  useEffect(() => () => latestOnComposing.current(false), [])
  return (
    <textarea
      ref={area}
      aria-label={t('meeting.editMode')}
      className={classes.source}
      value={content}
      onCompositionStart={() => onComposing(true)}
      onCompositionEnd={() => onComposing(false)}
      onSelect={(event) => look(event.currentTarget)}
      onChange={(event) => {
        look(event.currentTarget)
        onChange(event.currentTarget.value)
      }}
    />
  )
}

/** Where a place in a text is after other lines were changed, or something before or behind it. */
function movedPlace(place: number, before: string, after: string): number {
  const [lines, later] = [before.split('\n'), after.split('\n')]
  const above = before.slice(0, place).split('\n').slice(0, -1)
  const line = placesOf(lines, later)[above.length]
  if (line !== undefined) return place + lengthOf(later.slice(0, line)) - lengthOf(above)
  const isBehind = !after.startsWith(before.slice(0, place)) && after.endsWith(before.slice(place))
  return isBehind ? after.length - (before.length - place) : place
}

function lengthOf(lines: readonly string[]): number {
  return lines.reduce((length, line) => length + line.length + 1, 0)
}
