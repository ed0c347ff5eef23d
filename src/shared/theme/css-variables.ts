import { STATUS, type ThemeKey } from './palettes.ts'
import { CONTROL, FONT_MONO, FONT_SANS, FONT_SANS_ON_LINUX, MOTION, RADIUS, SPACE, TAG, WEIGHT } from './scales.ts'
import { RAW } from './tokens.ts'

export type CssVariables = Record<`--vy-${string}`, string>

/** The variables that every window page styles itself with. */
export function buildCssVars(themeKey: ThemeKey, platform?: string): CssVariables {
  const raw = RAW[themeKey]
  const { card, inner, button, small } = RADIUS
  const { purple, orange, red, green, blue, cyan, cyanBg } = TAG
  return {
    ...group('bg', raw.bg),
    ...group('text', raw.text),
    '--vy-text-inverse': raw.accent.ink,
    ...group('border', raw.border),
    ...group('shadow', raw.shadow),
    ...group('accent', raw.accent),
    ...group('glass', raw.glass),
    ...group('gradient', raw.gradient),
    ...group('glow', raw.glow),
    ...group('status', STATUS[themeKey]),
    '--vy-space-1': SPACE.s1,
    '--vy-space-2': SPACE.s2,
    '--vy-space-3': SPACE.s3,
    '--vy-space-4': SPACE.s4,
    '--vy-space-5': SPACE.s5,
    '--vy-space-6': SPACE.s6,
    '--vy-space-7': SPACE.s7,
    '--vy-space-8': SPACE.s8,
    '--vy-control-h': CONTROL.h,
    '--vy-control-h-sm': CONTROL.hSm,
    '--vy-control-pad-x': CONTROL.padX,
    '--vy-control-pad-x-sm': CONTROL.padXSm,
    '--vy-weight-body': String(WEIGHT.body),
    '--vy-weight-medium': String(WEIGHT.medium),
    '--vy-weight-strong': String(WEIGHT.strong),
    '--vy-dur-instant': MOTION.instant,
    '--vy-dur-quick': MOTION.quick,
    '--vy-dur-normal': MOTION.normal,
    '--vy-dur-slow': MOTION.slow,
    '--vy-ease-out': MOTION.easeOut,
    '--vy-ease-in': MOTION.easeIn,
    '--vy-ease-soft': MOTION.easeSoft,
    ...group('radius', { card, inner, button, small }),
    ...group('tag', { purple, orange, red, green, blue, cyan, cyanBg }),
    // These name other variables and are resolved by the page, so that they follow a later override.
    '--vy-bg-inset-soft': 'color-mix(in srgb, var(--vy-bg-inset) 70%, transparent)',
    '--vy-bg-card-soft': 'color-mix(in srgb, var(--vy-bg-card) 70%, transparent)',
    '--vy-bg-raised-soft': 'color-mix(in srgb, var(--vy-bg-elevated) 80%, transparent)',
    '--vy-scrim': themeKey === 'light' ? 'rgba(17,24,39,0.32)' : 'rgba(0,0,0,0.6)',
    '--vy-overlay-soft': 'color-mix(in srgb, var(--vy-text-primary) 6%, transparent)',
    '--vy-overlay-strong': 'color-mix(in srgb, var(--vy-text-primary) 12%, transparent)',
    '--vy-font-sans': platform === 'linux' ? FONT_SANS_ON_LINUX : FONT_SANS,
    '--vy-font-mono': FONT_MONO,
  }
}

function group(area: string, values: Readonly<Record<string, string>>): CssVariables {
  return Object.fromEntries(Object.entries(values).map(([key, value]) => [`--vy-${area}-${key}`, value]))
}
