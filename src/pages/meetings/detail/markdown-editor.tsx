import { useState } from 'react'
import { useI18n } from '../../texts/i18n.tsx'
import classes from '../../ui/markdown.module.css'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import type { CitationHandler } from './citations.tsx'
import { MarkdownRenderer } from './markdown-renderer.tsx'

interface MarkdownEditorProps {
  content: string
  onChange: (content: string) => void
  onCitationClick: CitationHandler
}

export function MarkdownEditor({ content, onChange, onCitationClick }: MarkdownEditorProps) {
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
        <textarea
          aria-label={t('meeting.editMode')}
          className={classes.source}
          value={content}
          onChange={(event) => onChange(event.currentTarget.value)}
        />
      ) : (
        <MarkdownRenderer content={content} onCitationClick={onCitationClick} />
      )}
    </div>
  )
}
