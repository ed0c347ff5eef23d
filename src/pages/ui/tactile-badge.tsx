import type { HTMLAttributes, KeyboardEvent } from 'react'
import { classNames } from './class-names.ts'
import { Led, type LedColor } from './led.tsx'
import classes from './ui.module.css'

interface TactileBadgeProps extends HTMLAttributes<HTMLElement> {
  ledColor?: LedColor
  ledPulse?: boolean
  tone?: 'default' | 'accent' | 'success' | 'warning' | 'error' | 'mono'
  mono?: boolean
}

export function TactileBadge({
  ledColor,
  ledPulse = false,
  tone = 'default',
  mono = false,
  onClick,
  className,
  children,
  ...others
}: TactileBadgeProps) {
  const asControl = onClick && {
    role: 'button',
    tabIndex: 0,
    onClick,
    onKeyDown: clickOnEnterOrSpace,
  }
  return (
    <span
      {...asControl}
      {...others}
      data-tone={tone}
      data-mono={mono || undefined}
      className={classNames(classes.badge, className)}
    >
      {ledColor && <Led color={ledColor} pulse={ledPulse} size={6} />}
      {children}
    </span>
  )
}

/** What a native button does by itself, for elements that only play one. */
function clickOnEnterOrSpace(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Enter' && event.key !== ' ') return
  event.preventDefault()
  event.currentTarget.click()
}
