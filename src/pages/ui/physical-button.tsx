import { Button, type ButtonProps } from '@mantine/core'
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import classes from './ui.module.css'

export type ButtonTone = 'accent' | 'glass' | 'danger' | 'success' | 'ghost'

export interface PhysicalButtonProps
  extends Omit<ButtonProps, 'children' | 'variant' | 'color'>,
    Omit<ComponentPropsWithRef<'button'>, keyof ButtonProps | 'children'> {
  selected?: boolean
  tone?: ButtonTone
  trailingIcon?: ReactNode
  children?: ReactNode
}

export function PhysicalButton({
  selected = false,
  tone = 'glass',
  trailingIcon,
  className,
  children,
  size = 'md',
  ...others
}: PhysicalButtonProps) {
  return (
    <Button
      {...others}
      size={size}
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
