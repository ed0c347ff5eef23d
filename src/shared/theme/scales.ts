/** What every theme shares: tag colours, spacing, control sizes, weights, motion, corners, fonts. */

const TAG_RGB = {
  purple: ['#8b5cf6', '139, 92, 246'],
  orange: ['#f59e0b', '245, 158, 11'],
  red: ['#ef4444', '239, 68, 68'],
  green: ['#10b981', '16, 185, 129'],
  blue: ['#3b82f6', '59, 130, 246'],
  cyan: ['#06b6d4', '6, 182, 212'],
} as const
type TagColour = keyof typeof TAG_RGB

export const TAG = Object.fromEntries(
  Object.entries(TAG_RGB).flatMap(([name, [hex, rgb]]) => [
    [name, hex],
    [`${name}Bg`, `rgba(${rgb}, 0.12)`],
    [`${name}Glow`, `rgba(${rgb}, 0.35)`],
  ]),
) as Record<TagColour | `${TagColour}Bg` | `${TagColour}Glow`, string>

export const SPACE = {
  s1: '4px',
  s2: '8px',
  s3: '12px',
  s4: '16px',
  s5: '24px',
  s6: '40px',
  s7: '64px',
  s8: '96px',
} as const

export const CONTROL = { h: '36px', hSm: '28px', padX: '14px', padXSm: '10px' } as const

export const WEIGHT = { body: 400, medium: 500, strong: 600 } as const

export const MOTION = {
  instant: '100ms',
  quick: '160ms',
  normal: '240ms',
  slow: '400ms',
  easeOut: 'cubic-bezier(0.22, 1, 0.36, 1)',
  easeIn: 'cubic-bezier(0.64, 0, 0.78, 0)',
  easeSoft: 'cubic-bezier(0.4, 0, 0.2, 1)',
} as const

export const RADIUS = {
  doubleBezelOuter: '12px',
  doubleBezelInner: '10px',
  outer: '12px',
  card: '10px',
  inner: '8px',
  button: '8px',
  small: '6px',
  xs: '4px',
  badge: '999px',
  pill: '999px',
} as const

function fontStack(...families: string[]): string {
  return families.map((family) => (family.includes(' ') ? `"${family}"` : family)).join(',')
}

export const FONT_SANS = fontStack(
  'Pretendard Variable',
  'Pretendard',
  '-apple-system',
  'BlinkMacSystemFont',
  'Apple SD Gothic Neo',
  'Noto Sans KR',
  'Segoe UI',
  'Roboto',
  'Helvetica Neue',
  'Arial',
  'Malgun Gothic',
  'sans-serif',
)

/** Linux has hardly any of those, and looks up each missing one anew for each size and weight of text. */
export const FONT_SANS_ON_LINUX = fontStack('Sans', 'Noto Sans CJK KR', 'sans-serif')

/**
 * A Korean sans-serif follows the Latin monospace families directly: those have no Hangul, and the
 * system's own fixed-width Korean font would set its letters far apart.
 */
export const FONT_MONO = fontStack(
  'ui-monospace',
  'SFMono-Regular',
  'SF Mono',
  'Menlo',
  'Consolas',
  'Liberation Mono',
  'Pretendard Variable',
  'Pretendard',
  'Apple SD Gothic Neo',
  'Noto Sans KR',
  'Malgun Gothic',
  'monospace',
)
