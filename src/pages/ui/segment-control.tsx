import type { CSSProperties, ReactNode } from 'react'
import { walkTabs } from './tab-keys.ts'
import { clickOnEnterOrSpace } from './tactile-badge.tsx'
import classes from './ui.module.css'

interface SegmentOption<Value extends string> {
  value: Value
  label: ReactNode
  icon?: ReactNode
  badge?: ReactNode
}

interface SegmentControlProps<Value extends string> {
  options?: readonly SegmentOption<Value>[]
  items?: readonly SegmentOption<Value>[]
  value: Value
  onChange: (value: Value) => void
  ariaLabel: string
  size?: 'small' | 'medium'
  style?: CSSProperties
}

export function SegmentControl<Value extends string>({
  options,
  items,
  value,
  onChange,
  ariaLabel,
  size = 'medium',
  style,
}: SegmentControlProps<Value>) {
  return (
    <div
      role="tablist"
      aria-label={ariaLabel}
      className={classes.segments}
      data-size={size}
      style={style}
      onKeyDown={walkTabs}
    >
      {(options ?? items ?? []).map((option) => {
        const selected = option.value === value
        return (
          <div
            key={option.value}
            role="tab"
            aria-selected={selected}
            tabIndex={selected ? 0 : -1}
            className={classes.segment}
            onClick={() => onChange(option.value)}
            onKeyDown={clickOnEnterOrSpace}
          >
            {option.icon}
            {option.label}
            {option.badge !== undefined && option.badge !== null && (
              <span className={classes.segmentBadge}>{option.badge}</span>
            )}
          </div>
        )
      })}
    </div>
  )
}
