import type { ElementType, HTMLAttributes } from 'react'
import { classNames } from './class-names.ts'
import { type TypeStyle, type TypeVariant, vyraPalette, vyraTypo } from './tokens.ts'
import classes from './ui.module.css'

type TextVariant = TypeVariant | 'dim'

const COLORS: Partial<Record<TextVariant, string>> = {
  hero: vyraPalette.text.primary,
  title: vyraPalette.text.primary,
  value: vyraPalette.text.primary,
  heading: vyraPalette.text.primary,
  compact: vyraPalette.text.primary,
  body: vyraPalette.text.secondary,
}

interface PhosphorTextProps extends HTMLAttributes<HTMLElement> {
  variant?: TextVariant
  component?: ElementType
}

export function PhosphorText({
  variant = 'value',
  component: Element = 'span',
  className,
  style,
  ...others
}: PhosphorTextProps) {
  const type: TypeStyle = variant === 'dim' ? { ...vyraTypo.label, weight: vyraTypo.body.weight } : vyraTypo[variant]
  return (
    <Element
      {...others}
      className={classNames(classes.text, className)}
      style={{
        color: COLORS[variant] ?? vyraPalette.text.tertiary,
        fontSize: type.size,
        fontWeight: type.weight,
        letterSpacing: type.spacing,
        lineHeight: type.line,
        ...style,
      }}
    />
  )
}
