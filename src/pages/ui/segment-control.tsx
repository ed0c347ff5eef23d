import type { ReactNode } from 'react'
import { walkTabs } from './tab-keys.ts'
import classes from './ui.module.css'

interface SegmentOption<Value extends string> {
  value: Value
  label: ReactNode
  icon?: ReactNode
  badge?: ReactNode
}

interface SegmentControlProps<Value extends string> {
  options: readonly SegmentOption<Value>[]
  value: Value
  onChange: (value: Value) => void
  ariaLabel: string
  size?: 'small' | 'medium'
}

export function SegmentControl<Value extends string>({
  options,
  value,
  onChange,
  ariaLabel,
  size = 'medium',
}: SegmentControlProps<Value>) {
  return (
    <div role="tablist" aria-label={ariaLabel} className={classes.segments} data-size={size} onKeyDown={walkTabs}>
      {options.map((option) => {
        const selected = option.value === value
        return (
          <button
            key={option.value}
            type="button"
            role="tab"
            aria-selected={selected}
            tabIndex={selected ? 0 : -1}
            className={classes.segment}
            onClick={() => onChange(option.value)}
          >
            {option.icon}
            {option.label}
            {option.badge !== undefined && option.badge !== null && (
              <span className={classes.segmentBadge}>{option.badge}</span>
            )}
          </button>
        )
      })}
    </div>
  )
}
