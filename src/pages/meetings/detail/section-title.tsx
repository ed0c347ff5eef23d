import type { ReactNode } from 'react'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import classes from './detail.module.css'

export function SectionTitle({ title, action }: { title: ReactNode; action?: ReactNode }) {
  return (
    <div className={classes.sectionTitle}>
      <PhosphorText variant="heading" component="h2">
        {title}
      </PhosphorText>
      {action}
    </div>
  )
}
