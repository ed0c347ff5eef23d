import { IconInbox } from '@tabler/icons-react'
import type { ReactNode } from 'react'
import classes from './page.module.css'
import { PhosphorText } from './phosphor-text.tsx'

interface EmptyStateCardProps {
  /** The first line is the title; further lines are the subtitle unless a description is given. */
  message: string
  description?: string
  icon?: ReactNode
  action?: ReactNode
}

export function EmptyStateCard({ message, description, icon, action }: EmptyStateCardProps) {
  const [title, ...rest] = message.split(/\r?\n/)
  const subtitle = description || rest.join(' ')
  return (
    <div className={classes.empty}>
      <span aria-hidden="true" className={classes.emptyIcon}>
        {icon ?? <IconInbox />}
      </span>
      <PhosphorText variant="heading" component="p">
        {title}
      </PhosphorText>
      {subtitle && (
        <PhosphorText variant="compact" component="p" style={{ color: 'var(--vy-text-secondary)', maxWidth: 440 }}>
          {subtitle}
        </PhosphorText>
      )}
      {action}
    </div>
  )
}
