import type { ReactNode } from 'react'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import classes from './settings.module.css'

type NoteTone = 'normal' | 'accent' | 'success' | 'warning' | 'danger'

const NOTE_COLOURS: Record<NoteTone, string> = {
  normal: 'var(--vy-text-secondary)',
  accent: 'var(--vy-accent-light)',
  success: 'var(--vy-status-success)',
  warning: 'var(--vy-status-warning)',
  danger: 'var(--vy-status-danger)',
}

export function SettingNote({ tone = 'normal', children }: { tone?: NoteTone; children: ReactNode }) {
  return (
    <PhosphorText
      variant="small"
      component="div"
      role="status"
      className={classes.note}
      style={{ color: NOTE_COLOURS[tone] }}
    >
      {children}
    </PhosphorText>
  )
}
