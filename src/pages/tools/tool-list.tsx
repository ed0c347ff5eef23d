import { IconAlertTriangle, IconChevronRight } from '@tabler/icons-react'
import { type CSSProperties, type ReactNode, useId, useState } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './tools.module.css'

interface ToolSectionProps {
  title: string
  count?: number
  description?: ReactNode
  action?: ReactNode
  collapsible?: boolean
  defaultOpen?: boolean
  style?: CSSProperties
  children: ReactNode
}

/** A headed part of a tool page. What a closed section holds does not exist until it is opened. */
export function ToolSection(props: ToolSectionProps) {
  const { title, count, description, action, collapsible = false, defaultOpen = true, style, children } = props
  const [isUnfolded, setIsUnfolded] = useState(defaultOpen)
  const bodyId = useId()
  const isOpen = !collapsible || isUnfolded
  const heading = (
    <>
      {title} {count !== undefined && <span className={classes.count}>{count}</span>}
    </>
  )
  return (
    <section style={style} className={classes.section}>
      <div className={classes.sectionHead}>
        <PhosphorText variant="heading" component="h2">
          {collapsible ? (
            <button
              type="button"
              className={classes.toggle}
              aria-expanded={isOpen}
              aria-controls={bodyId}
              onClick={() => setIsUnfolded((before) => !before)}
            >
              <IconChevronRight size={16} aria-hidden="true" />
              {heading}
            </button>
          ) : (
            heading
          )}
        </PhosphorText>
        {isOpen && action}
      </div>
      {isOpen && (
        <div id={bodyId}>
          {description && <p className={classes.description}>{description}</p>}
          {children}
        </div>
      )}
    </section>
  )
}

export function ToolRow({ selected = false, children }: { selected?: boolean; children: ReactNode }) {
  return (
    <li className={classes.row} data-selected={selected || undefined}>
      {children}
    </li>
  )
}

export function ToolLoadError({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <div role="alert" className={classes.error}>
      <IconAlertTriangle size={18} aria-hidden="true" />
      <span>{message}</span>
      <PhysicalButton size="sm" onClick={onRetry}>
        {t('common.retry')}
      </PhysicalButton>
    </div>
  )
}

export function ToolLoading() {
  const { t } = useI18n()
  return (
    <p role="status" className={classes.loading}>
      {t('common.loading')}
    </p>
  )
}
