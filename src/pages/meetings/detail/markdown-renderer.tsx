import { type MouseEvent, memo, type ReactNode, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { desktopApi } from '../../desktop-api.ts'
import { type CitationHandler, renderChildrenWithCitations } from './citations.tsx'
import classes from './markdown.module.css'

/** A page from elsewhere in this window would reach the bridge: links open in the system's browser. */
export function openLinkExternally(event: MouseEvent, href: string | undefined): void {
  event.preventDefault()
  if (href) desktopApi.system.openExternal({ url: href }).catch(() => undefined)
}

const MIDDLE_BUTTON = 1
const PLUGINS = [remarkGfm]

function ExternalLink({ href, children }: { href?: string; children?: ReactNode }) {
  return (
    <a
      href={href}
      onClick={(event) => openLinkExternally(event, href)}
      onAuxClick={(event) => event.button === MIDDLE_BUTTON && openLinkExternally(event, href)}
    >
      {children}
    </a>
  )
}

const ELEMENTS: Components = {
  a: ({ href, children }) => <ExternalLink href={href}>{children}</ExternalLink>,
  // Never fetched by itself: words spoken in a meeting can make a model write an address that carries the minutes away.
  img: ({ src, alt }) => <ExternalLink href={src}>{alt || src}</ExternalLink>,
  code: ({ className, children }) => (
    <code className={className?.startsWith('language-') ? classes.codeBlock : undefined}>{children}</code>
  ),
  table: ({ children }) => (
    <div className={classes.table}>
      <table>{children}</table>
    </div>
  ),
}

interface MarkdownRendererProps {
  content: string
  onCitationClick?: CitationHandler
}

export const MarkdownRenderer = memo(function MarkdownRenderer({ content, onCitationClick }: MarkdownRendererProps) {
  const components = useMemo<Components>(
    () => ({
      ...ELEMENTS,
      p: ({ children }) => <p>{renderChildrenWithCitations(children, onCitationClick)}</p>,
      li: ({ children, className }) => (
        <li className={className}>{renderChildrenWithCitations(children, onCitationClick)}</li>
      ),
    }),
    [onCitationClick],
  )
  return (
    <div className={classes.markdown}>
      <Markdown remarkPlugins={PLUGINS} components={components}>
        {content}
      </Markdown>
    </div>
  )
})
