import type { ComponentPropsWithRef, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import classes from './ui.module.css'

type ButtonTone = 'accent' | 'glass' | 'danger' | 'destructive' | 'success' | 'ghost'

interface PhysicalButtonProps extends ComponentPropsWithRef<'button'> {
  selected?: boolean
  tone?: ButtonTone
  size?: 'xs' | 'sm' | 'md'
  leftSection?: ReactNode
  trailingIcon?: ReactNode
  /** At work: it does nothing more, but keeps the focus of someone who pressed it with a key. */
  busy?: boolean
}

export function PhysicalButton({
  selected = false,
  tone = 'glass',
  size = 'md',
  leftSection,
  trailingIcon,
  busy = false,
  className,
  children,
  onClick,
  ...others
}: PhysicalButtonProps) {
  return (
    <button
      type="button"
      {...others}
      aria-disabled={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      data-tone={selected ? 'accent' : tone}
      data-size={size}
      className={classNames(classes.button, className)}
    >
      {leftSection && <span className={classes.buttonIcon}>{leftSection}</span>}
      <span className={classes.buttonLabel}>{children}</span>
      {trailingIcon && (
        <span aria-hidden="true" className={`vy-button-trailing-icon ${classes.trailingIcon}`}>
          {trailingIcon}
        </span>
      )}
    </button>
  )
}
