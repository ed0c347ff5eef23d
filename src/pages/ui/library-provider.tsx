import {
  createTheme,
  MantineContext,
  MantineThemeProvider,
  type MenuProps,
  type ModalProps,
  type TooltipProps,
} from '@mantine/core'
import { type ReactNode, useLayoutEffect } from 'react'
import { buildCssVars } from '../../shared/theme/css-variables.ts'
import type { ThemeKey } from '../../shared/theme/palettes.ts'
import { desktopApi } from '../desktop-api.ts'

/** Its variables are in library.css. */
const theme = createTheme({
  colors: { accent: Array.from({ length: 10 }, () => 'var(--vy-accent-solid)') as unknown as Shades },
  primaryColor: 'accent',
  respectReducedMotion: true,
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
type Shades = [string, string, string, string, string, string, string, string, string, string]

interface LibraryProviderProps {
  themeKey: ThemeKey
  children: ReactNode
}

/**
 * Gives all components the theme. The library's own provider would work out the variables of a dozen colours that no
 * page shows, before the window's first picture.
 */
export function LibraryProvider({ themeKey, children }: LibraryProviderProps) {
  // The library knows light and dark; the palettes are all dark ones.
  const scheme = themeKey === 'light' ? 'light' : 'dark'
  useLayoutEffect(() => document.documentElement.setAttribute('data-mantine-color-scheme', scheme), [scheme])
  const variables = Object.entries(buildCssVars(themeKey, desktopApi.platform)).map(
    ([name, value]) => `${name}:${value}`,
  )
  return (
    <MantineContext value={CONTEXT[scheme]}>
      <MantineThemeProvider theme={theme}>
        <style>{`:root{${variables.join(';')}}`}</style>
        {children}
      </MantineThemeProvider>
    </MantineContext>
  )
}

const contextOf = (colorScheme: 'light' | 'dark') => ({
  colorScheme,
  setColorScheme() {},
  clearColorScheme() {},
  getRootElement: () => document.documentElement,
  classNamesPrefix: 'mantine',
  cssVariablesSelector: ':root',
  withStaticClasses: true,
})
const CONTEXT = { light: contextOf('light'), dark: contextOf('dark') }
