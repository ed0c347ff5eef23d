/**
 * The theme's tokens as components name them. The values are custom properties of the document's
 * root element, so a change of theme reaches everything that is drawn without a render.
 */
const group = <Key extends string>(prefix: string, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, `var(--vy-${prefix}-${key})`])) as Record<Key, string>

export const vyraPalette = {
  bg: group('bg', ['app', 'card', 'cardHover', 'elevated', 'input', 'sidebar', 'inset', 'chassis']),
  text: group('text', ['primary', 'secondary', 'tertiary', 'disabled', 'inactive', 'hover']),
  border: group('border', ['subtle', 'default', 'strong']),
  accent: group('accent', ['main', 'light', 'dark', 'dim', 'solid', 'solidHover', 'ink']),
  status: group('status', ['success', 'successBg', 'warning', 'warningBg', 'danger', 'dangerBg', 'info', 'infoBg']),
  surface: { overlaySoft: 'var(--vy-overlay-soft)', overlayStrong: 'var(--vy-overlay-strong)' },
  glass: group('glass', ['surface', 'raised', 'hairline', 'hairlineStrong']),
  tag: group('tag', ['purple', 'orange', 'red', 'green', 'blue', 'cyan']),
} as const

export interface TypeStyle {
  size: number
  weight: number
  spacing: string
  line: number
}

const style = (size: number, weight: number, line: number, spacing = 'normal'): TypeStyle => ({
  size,
  weight,
  spacing,
  line,
})

/** The type scale, largest first. Hangul needs the taller lines; nothing is set below 11 px. */
export const vyraTypo = {
  hero: style(28, 600, 1.25, '-0.02em'),
  title: style(22, 600, 1.3, '-0.015em'),
  heading: style(15, 600, 1.4, '-0.005em'),
  value: style(15, 500, 1.4),
  body: style(14, 400, 1.6),
  compact: style(13.5, 400, 1.5),
  small: style(13, 400, 1.5),
  label: style(12.5, 500, 1.4),
  meta: style(12, 400, 1.45),
  engrave: style(12, 500, 1.4),
  micro: style(11.5, 400, 1.4),
  nano: style(11, 500, 1.3),
} as const satisfies Record<string, TypeStyle>

export type TypeVariant = keyof typeof vyraTypo
