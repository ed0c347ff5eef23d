import { buildCssVars, type CssVariables } from './css-variables.ts'
import { isThemeKey, STATUS, type ThemeKey } from './palettes.ts'
import { RAW } from './tokens.ts'

const WAVE_BARS = [1, 2, 3, 4, 5, 6, 7, 8, 9]

/** Names that only popup pages use. */
function popupAliases(themeKey: ThemeKey): CssVariables {
  const raw = RAW[themeKey]
  return {
    '--vy-bg-tip': raw.bg.card,
    '--vy-shadow-popup': raw.shadow.overlay,
    '--vy-bg-result': raw.bg.card,
    '--vy-border-result': raw.border.default,
    '--vy-text-result': raw.text.primary,
    '--vy-action-btn': raw.text.secondary,
    '--vy-action-btn-hover-bg': 'var(--vy-overlay-soft)',
    '--vy-action-btn-hover': raw.text.primary,
    '--vy-accent-glow-dim': raw.accent.dim,
    '--vy-status-error': STATUS[themeKey].danger,
    ...Object.fromEntries(WAVE_BARS.map((bar) => [`--vy-wave-${bar}`, raw.accent.main])),
  }
}

/** The theme that a stored setting stands for; one that no longer exists shows as dark. */
export function resolvePopupThemeKey(themeMode: unknown, prefersDark = true): ThemeKey {
  if (isThemeKey(themeMode)) return themeMode
  return (themeMode === 'auto' || themeMode === 'system') && !prefersDark ? 'light' : 'dark'
}

export function getPopupThemeVars(themeMode: unknown, prefersDark = true, platform?: string): CssVariables {
  const themeKey = resolvePopupThemeKey(themeMode, prefersDark)
  return { ...buildCssVars(themeKey, platform), ...popupAliases(themeKey) }
}

export function buildPopupThemeCss(themeMode: unknown, prefersDark = true, platform?: string): string {
  const declarations = Object.entries(getPopupThemeVars(themeMode, prefersDark, platform)).map(
    ([name, value]) => `  ${name}: ${value};`,
  )
  return `:root {\n${declarations.join('\n')}\n}`
}
