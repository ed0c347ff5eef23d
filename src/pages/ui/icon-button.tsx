import { ActionIcon } from '@mantine/core'
import type { ReactNode, Ref } from 'react'
import { Tooltip } from './tooltip.tsx'

interface IconButtonProps {
  ref?: Ref<HTMLButtonElement>
  label: string
  /** Where the label names the item as well, the shorter text for those who see it. */
  hint?: string
  /** Only for the eye: the label says what a press does. */
  isOn?: boolean
  danger?: boolean
  disabled?: boolean
  size?: 'sm' | 'md' | 'lg'
  onClick: () => void
  children: ReactNode
}

export function IconButton(props: IconButtonProps) {
  const { ref, label, hint = label, isOn, danger = false, disabled, size, onClick, children } = props
  return (
    <Tooltip label={hint}>
      <ActionIcon
        ref={ref}
        variant="subtle"
        size={size}
        aria-label={label}
        disabled={disabled}
        vars={() => ({
          root: {
            '--ai-color': isOn ? 'var(--vy-status-warning)' : 'var(--vy-text-secondary)',
            '--ai-hover': danger ? 'var(--vy-status-dangerBg)' : 'var(--vy-overlay-soft)',
            '--ai-hover-color': danger ? 'var(--vy-status-danger)' : 'var(--vy-text-primary)',
          },
        })}
        onClick={onClick}
      >
        {children}
      </ActionIcon>
    </Tooltip>
  )
}
