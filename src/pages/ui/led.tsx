import { vyraPalette } from './tokens.ts'
import classes from './ui.module.css'

const LED_COLORS = {
  amber: vyraPalette.accent.main,
  green: vyraPalette.status.success,
  red: vyraPalette.status.danger,
  orange: vyraPalette.status.warning,
  blue: vyraPalette.accent.main,
  purple: vyraPalette.tag.purple,
  off: vyraPalette.text.disabled,
} as const

export type LedColor = keyof typeof LED_COLORS

export function Led({ color = 'off', pulse = false, size = 8 }: { color?: LedColor; pulse?: boolean; size?: number }) {
  return (
    <span
      aria-hidden="true"
      className={classes.led}
      data-pulse={(pulse && color !== 'off') || undefined}
      style={{ width: size, height: size, background: LED_COLORS[color] }}
    />
  )
}
