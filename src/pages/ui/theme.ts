import {
  type CSSVariablesResolver,
  createTheme,
  type MantineThemeOverride,
  type MenuProps,
  type ModalProps,
  type TooltipProps,
} from '@mantine/core'
import { buildCssVars } from '../../shared/theme/css-variables.ts'
import type { ThemeKey } from '../../shared/theme/palettes.ts'
import { FONT_MONO } from '../../shared/theme/scales.ts'

export interface WindowTheme {
  /** The library knows light and dark; the palettes are all dark ones. */
  scheme: 'light' | 'dark'
  theme: MantineThemeOverride
  variables: CSSVariablesResolver
}

/** The library's components take their colours from the same custom properties as our own. */
const ACCENT_SHADES = Array.from({ length: 10 }, (_, shade) =>
  shade < 5 ? 'var(--vy-accent-light)' : 'var(--vy-accent-solid)',
) as unknown as [string, string, string, string, string, string, string, string, string, string]

const theme = createTheme({
  fontFamily: 'var(--vy-font-sans)',
  fontFamilyMonospace: FONT_MONO,
  headings: { fontFamily: 'var(--vy-font-sans)', fontWeight: '600' },
  colors: { accent: ACCENT_SHADES },
  primaryColor: 'accent',
  primaryShade: 6,
  defaultRadius: 8,
  cursorType: 'pointer',
  respectReducedMotion: true,
  fontSizes: { xs: '12px', sm: '13.5px', md: '14px', lg: '15px', xl: '18px' },
  // Not by their own `extend`: the first page would have to load all of them.
  components: {
    // Opened with the keyboard, it begins at its first entry and not before it.
    Menu: { defaultProps: { withInitialFocusPlaceholder: false } satisfies MenuProps },
    Modal: {
      defaultProps: {
        centered: true,
        overlayProps: { backgroundOpacity: 1, color: 'var(--vy-scrim)' },
        radius: 12,
      } satisfies Partial<ModalProps>,
    },
    // Or opening a dialog reads out all its fields and buttons. Where it says something, that takes the id.
    ModalBody: { defaultProps: { id: undefined } },
    Tooltip: { defaultProps: { openDelay: 400, withArrow: false, position: 'bottom' } satisfies Partial<TooltipProps> },
  },
})

const LIBRARY_COLOURS = {
  '--mantine-color-body': 'var(--vy-bg-card)',
  '--mantine-color-text': 'var(--vy-text-primary)',
  '--mantine-color-bright': 'var(--vy-text-primary)',
  '--mantine-color-dimmed': 'var(--vy-text-secondary)',
  '--mantine-color-placeholder': 'var(--vy-text-tertiary)',
  '--mantine-color-anchor': 'var(--vy-accent-light)',
  '--mantine-color-error': 'var(--vy-status-danger)',
  '--mantine-color-default': 'var(--vy-bg-input)',
  '--mantine-color-default-hover': 'var(--vy-bg-elevated)',
  '--mantine-color-default-color': 'var(--vy-text-primary)',
  '--mantine-color-default-border': 'var(--vy-border-strong)',
  '--mantine-color-disabled': 'var(--vy-bg-inset)',
  '--mantine-color-disabled-color': 'var(--vy-text-disabled)',
  '--mantine-color-disabled-border': 'var(--vy-border-default)',
  '--mantine-primary-color-filled': 'var(--vy-accent-solid)',
  '--mantine-primary-color-filled-hover': 'var(--vy-accent-solidHover)',
  '--mantine-primary-color-light': 'var(--vy-accent-dim)',
  '--mantine-primary-color-light-color': 'var(--vy-accent-light)',
  '--mantine-primary-color-contrast': 'var(--vy-accent-ink)',
}

export function getTheme(themeKey: ThemeKey, linuxFont: string | null): WindowTheme {
  return {
    scheme: themeKey === 'light' ? 'light' : 'dark',
    theme,
    variables: () => ({
      variables: buildCssVars(themeKey, linuxFont),
      dark: LIBRARY_COLOURS,
      light: LIBRARY_COLOURS,
    }),
  }
}
