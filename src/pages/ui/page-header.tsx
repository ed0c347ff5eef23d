import type { ReactNode } from 'react'
import classes from './page.module.css'
import { PhosphorText } from './phosphor-text.tsx'

interface PageHeaderProps {
  title: ReactNode
  count?: ReactNode
  description?: ReactNode
  action?: ReactNode
}

export function PageHeader({ title, count, description, action }: PageHeaderProps) {
  const hasCount = count !== undefined && count !== null && count !== ''
  return (
    <header className={classes.header}>
      <div className={classes.headerText}>
        <div className={classes.headerTitle}>
          <PhosphorText variant="title" component="h1">
            {title}
          </PhosphorText>
          {hasCount && (
            <PhosphorText variant="compact" style={{ color: 'var(--vy-text-tertiary)' }}>
              {count}
            </PhosphorText>
          )}
        </div>
        {description && (
          <div className={classes.headerDescription}>
            <PhosphorText variant="compact" component="p" style={{ color: 'var(--vy-text-secondary)' }}>
              {description}
            </PhosphorText>
          </div>
        )}
      </div>
      {action && <div className={classes.headerAction}>{action}</div>}
    </header>
  )
}
