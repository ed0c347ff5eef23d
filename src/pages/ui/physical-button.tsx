import { Button, type ButtonProps } from '@mantine/core'
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import classes from './ui.module.css'

type ButtonTone = 'accent' | 'glass' | 'danger' | 'destructive' | 'success' | 'ghost'

export interface PhysicalButtonProps
  extends Omit<ButtonProps, 'children' | 'variant' | 'color'>,
    Omit<ComponentPropsWithRef<'button'>, keyof ButtonProps | 'children'> {
  selected?: boolean
  tone?: ButtonTone
  trailingIcon?: ReactNode
  /** At work: it does nothing more, but keeps the focus of someone who pressed it with a key. */
  busy?: boolean
  children?: ReactNode
}

export function PhysicalButton({
  selected = false,
  tone = 'glass',
  trailingIcon,
  busy = false,
  className,
  children,
  size = 'md',
  onClick,
  ...others
}: PhysicalButtonProps) {
  return (
    <Button
      {...others}
      size={size}
      aria-disabled={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      variant="unstyled"
      data-tone={selected ? 'accent' : tone}
      data-size={size}
      className={classNames(classes.button, className)}
    >
      {children}
      {trailingIcon && (
        <span aria-hidden="true" className={`vy-button-trailing-icon ${classes.trailingIcon}`}>
          {trailingIcon}
        </span>
      )}
    </Button>
  )
}
