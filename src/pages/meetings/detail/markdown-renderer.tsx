import { memo, useMemo } from 'react'
import type { Components } from 'react-markdown'
import { MarkdownText } from '../../ui/markdown-text.tsx'
import { type CitationHandler, renderChildrenWithCitations } from './citations.tsx'

interface MarkdownRendererProps {
  content: string
  onCitationClick: CitationHandler
}

export const MarkdownRenderer = memo(function MarkdownRenderer({ content, onCitationClick }: MarkdownRendererProps) {
  const components = useMemo<Components>(
    () => ({
      p: ({ children }) => <p>{renderChildrenWithCitations(children, onCitationClick)}</p>,
      li: ({ children, className }) => (
        <li className={className}>{renderChildrenWithCitations(children, onCitationClick)}</li>
      ),
    }),
    [onCitationClick],
  )
  return <MarkdownText content={content} components={components} />
})
