import { type MouseEvent, memo, type ReactNode } from 'react'
import Markdown, { type Components, type Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { GFM, MARKDOWN_READING, readAsMeant, withPlainSigns } from '../../shared/language/markdown-reading.ts'
import { useI18n } from '../texts/i18n.tsx'
import classes from './markdown.module.css'
import { useOpenAddress } from './use-open-address.ts'

const MIDDLE_BUTTON = 1
const PLUGINS: Options['remarkPlugins'] = [
  function () {
    Object.assign(this.data(), { micromarkExtensions: [MARKDOWN_READING] })
  },
  [remarkGfm, GFM],
  () => readAsMeant,
]

/** A page from elsewhere in this window would reach the bridge: links open in the system's browser. */
function ExternalLink({ href, children }: { href?: string; children?: ReactNode }) {
  const openAddress = useOpenAddress()
  const open = (event: MouseEvent) => {
    event.preventDefault()
    // An address without a protocol, as "www.example.com", becomes one that isn't opened.
    if (href && URL.canParse(href)) openAddress(href.replace(/^http:\/\/www\./i, 'https://www.'))
  }
  return (
    <a href={href} onClick={open} onAuxClick={(event) => event.button === MIDDLE_BUTTON && open(event)}>
      {children}
    </a>
  )
}

/** Ticked in the text, not here. */
function TaskMark({ checked }: { checked?: boolean }) {
  const { t } = useI18n()
  return (
    <input type="checkbox" checked={checked} readOnly disabled aria-label={t(checked ? 'task.done' : 'task.open')} />
  )
}

const ELEMENTS: Components = {
  input: ({ checked }) => <TaskMark checked={checked} />,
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

interface MarkdownTextProps {
  content: string
  /** Elements drawn in another way than here. */
  components?: Components
}

/** What a language model wrote, as it meant it. */
export const MarkdownText = memo(function MarkdownText({ content, components }: MarkdownTextProps) {
  return (
    <div className={classes.markdown}>
      <Markdown remarkPlugins={PLUGINS} components={{ ...ELEMENTS, ...components }}>
        {withPlainSigns(content)}
      </Markdown>
    </div>
  )
})
