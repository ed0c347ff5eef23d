import { BASE, type BasePalette, THEME_KEYS, type ThemeKey } from './palettes.ts'

/**
 * The flat tokens of one theme. Keys of an earlier look with depth (chassis, glass, glow) stay, so that
 * styles written against them keep working, but they all paint flat.
 */
type RawTokens = ReturnType<typeof deriveRaw>

/** For properties that expect a gradient. */
function solidFill(colour: string): string {
  return `linear-gradient(${colour}, ${colour})`
}

function deriveRaw({ bg, text, border, accent, elevation }: BasePalette) {
  return {
    bg: { ...bg, chassis: bg.card, crtBezel: bg.inset, crtGlass: bg.inset },
    text: {
      ...text,
      label: text.tertiary,
      inactive: text.tertiary,
      dimLabel: text.tertiary,
      muted: text.tertiary,
      engraving: bg.app,
    },
    border: { ...border },
    shadow: {
      card: 'none',
      buttonBase: 'none',
      chassis: 'none',
      inset: 'none',
      insetDeep: 'none',
      buttonRaised: 'none',
      buttonPressed: 'none',
      screenGlow: 'none',
      tooltip: elevation.tooltip,
      overlay: elevation.overlay,
    },
    accent: { ...accent, glow: accent.dim, crtPhosphor: accent.light, crtPhosphorDim: accent.dark },
    glass: {
      surface: bg.card,
      raised: bg.elevated,
      hairline: border.default,
      hairlineStrong: border.strong,
      sheen: 'none',
      borderGradient: solidFill(border.default),
      blur: '0px',
      specular: 'transparent',
    },
    gradient: {
      accent: solidFill(accent.solid),
      logo: solidFill(text.primary),
      bar: solidFill(accent.main),
      barAlt: solidFill(accent.light),
      wave1: accent.light,
      wave2: accent.main,
      wave3: accent.main,
      wave4: accent.light,
    },
    glow: { accent: 'none', soft: 'none', card: 'none', cardHover: 'none' },
  }
}

export const RAW = Object.fromEntries(THEME_KEYS.map((key) => [key, deriveRaw(BASE[key])])) as Record<
  ThemeKey,
  RawTokens
>
