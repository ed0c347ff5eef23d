export const THEME_KEYS = ['dark', 'light', 'nord', 'solarized', 'catppuccin', 'dracula'] as const
export type ThemeKey = (typeof THEME_KEYS)[number]

export function isThemeKey(value: unknown): value is ThemeKey {
  return (THEME_KEYS as readonly unknown[]).includes(value)
}

/** The base colours of one theme; every other colour value derives from them. */
export interface BasePalette {
  bg: Record<'app' | 'card' | 'cardHover' | 'elevated' | 'input' | 'sidebar' | 'inset', string>
  text: Record<'primary' | 'secondary' | 'tertiary' | 'disabled' | 'hover', string>
  border: Record<'subtle' | 'default' | 'strong', string>
  /** `ink` is the colour of text on a solid accent. */
  accent: Record<'main' | 'light' | 'dark' | 'dim' | 'solid' | 'solidHover' | 'ink', string>
  elevation: Record<'overlay' | 'tooltip', string>
}

type StatusColours = Record<
  'success' | 'successBg' | 'warning' | 'warningBg' | 'danger' | 'dangerBg' | 'info' | 'infoBg',
  string
>

export const BASE: Record<ThemeKey, BasePalette> = {
  dark: {
    bg: {
      app: '#0a0e1c',
      card: '#111a30',
      cardHover: '#152039',
      elevated: '#1a2540',
      input: '#0d1526',
      sidebar: '#080b17',
      inset: '#0a111f',
    },
    text: {
      primary: '#eef2fb',
      secondary: '#93a4c8',
      tertiary: '#7e8eb0',
      disabled: '#3c4763',
      hover: '#c9d5f2',
    },
    border: {
      subtle: 'rgba(148,180,255,0.07)',
      default: 'rgba(148,180,255,0.12)',
      strong: 'rgba(148,180,255,0.20)',
    },
    accent: {
      main: '#3b82f6',
      light: '#60a5fa',
      dark: '#2563eb',
      dim: 'rgba(59,130,246,0.14)',
      solid: '#2563eb',
      solidHover: '#1d4ed8',
      ink: '#ffffff',
    },
    elevation: {
      overlay: '0 12px 32px rgba(3,7,18,0.55)',
      tooltip: '0 8px 24px rgba(3,7,18,0.5)',
    },
  },
  light: {
    bg: {
      app: '#f2f5fb',
      card: '#ffffff',
      cardHover: '#f7f9fd',
      elevated: '#eef2f9',
      input: '#ffffff',
      sidebar: '#e9eef7',
      inset: '#e4e9f2',
    },
    text: {
      primary: '#111827',
      secondary: '#4b5a75',
      tertiary: '#56647c',
      disabled: '#b5bfd1',
      hover: '#2b3a55',
    },
    border: {
      subtle: 'rgba(30,58,138,0.07)',
      default: 'rgba(30,58,138,0.12)',
      strong: 'rgba(30,58,138,0.22)',
    },
    accent: {
      main: '#2563eb',
      light: '#1d4ed8',
      dark: '#1e40af',
      dim: 'rgba(37,99,235,0.10)',
      solid: '#2563eb',
      solidHover: '#1d4ed8',
      ink: '#ffffff',
    },
    elevation: {
      overlay: '0 12px 32px rgba(30,58,138,0.14)',
      tooltip: '0 8px 24px rgba(30,58,138,0.10)',
    },
  },
  nord: {
    bg: {
      app: '#242933',
      card: '#2e3440',
      cardHover: '#343b49',
      elevated: '#3b4252',
      input: '#2a303c',
      sidebar: '#20242d',
      inset: '#232830',
    },
    text: {
      primary: '#eceff4',
      secondary: '#c2cad8',
      tertiary: '#a6b0c4',
      disabled: '#4c566a',
      hover: '#e5e9f0',
    },
    border: {
      subtle: 'rgba(216,222,233,0.06)',
      default: 'rgba(216,222,233,0.11)',
      strong: 'rgba(216,222,233,0.18)',
    },
    accent: {
      main: '#88c0d0',
      light: '#a3d0de',
      dark: '#6aacbe',
      dim: 'rgba(136,192,208,0.14)',
      solid: '#88c0d0',
      solidHover: '#9ccbd8',
      ink: '#2e3440',
    },
    elevation: {
      overlay: '0 12px 32px rgba(10,13,18,0.5)',
      tooltip: '0 8px 24px rgba(10,13,18,0.45)',
    },
  },
  solarized: {
    bg: {
      app: '#00212b',
      card: '#073642',
      cardHover: '#0a3e4c',
      elevated: '#0d4250',
      input: '#03303c',
      sidebar: '#001c25',
      inset: '#001f28',
    },
    text: {
      primary: '#eee8d5',
      secondary: '#b7bdb6',
      tertiary: '#a1aca9',
      disabled: '#586e75',
      hover: '#d6d9cf',
    },
    border: {
      subtle: 'rgba(131,148,150,0.08)',
      default: 'rgba(131,148,150,0.14)',
      strong: 'rgba(131,148,150,0.22)',
    },
    accent: {
      main: '#b58900',
      light: '#d4a017',
      dark: '#8a6800',
      dim: 'rgba(181,137,0,0.14)',
      solid: '#8a6800',
      solidHover: '#7a5c00',
      ink: '#ffffff',
    },
    elevation: {
      overlay: '0 12px 32px rgba(0,10,13,0.55)',
      tooltip: '0 8px 24px rgba(0,10,13,0.5)',
    },
  },
  catppuccin: {
    bg: {
      app: '#181825',
      card: '#1e1e2e',
      cardHover: '#242438',
      elevated: '#313244',
      input: '#191926',
      sidebar: '#14141f',
      inset: '#11111b',
    },
    text: {
      primary: '#cdd6f4',
      secondary: '#a8b2d8',
      tertiary: '#939cbf',
      disabled: '#585b70',
      hover: '#e6e9f8',
    },
    border: {
      subtle: 'rgba(205,214,244,0.05)',
      default: 'rgba(205,214,244,0.10)',
      strong: 'rgba(205,214,244,0.17)',
    },
    accent: {
      main: '#cba6f7',
      light: '#dfc0ff',
      dark: '#a67fd4',
      dim: 'rgba(203,166,247,0.14)',
      solid: '#cba6f7',
      solidHover: '#d7b9fa',
      ink: '#11111b',
    },
    elevation: {
      overlay: '0 12px 32px rgba(5,5,12,0.55)',
      tooltip: '0 8px 24px rgba(5,5,12,0.5)',
    },
  },
  dracula: {
    bg: {
      app: '#1e2029',
      card: '#282a36',
      cardHover: '#2e3040',
      elevated: '#383a4a',
      input: '#232530',
      sidebar: '#1a1c24',
      inset: '#1b1c25',
    },
    text: {
      primary: '#f8f8f2',
      secondary: '#b6bdd9',
      tertiary: '#a1a7c1',
      disabled: '#6272a4',
      hover: '#ffffff',
    },
    border: {
      subtle: 'rgba(248,248,242,0.05)',
      default: 'rgba(248,248,242,0.10)',
      strong: 'rgba(248,248,242,0.17)',
    },
    accent: {
      main: '#bd93f9',
      light: '#d4b8ff',
      dark: '#9a70e0',
      dim: 'rgba(189,147,249,0.14)',
      solid: '#bd93f9',
      solidHover: '#caa6fa',
      ink: '#1e2029',
    },
    elevation: {
      overlay: '0 12px 32px rgba(8,9,13,0.55)',
      tooltip: '0 8px 24px rgba(8,9,13,0.5)',
    },
  },
}

export const STATUS: Record<ThemeKey, StatusColours> = {
  dark: {
    success: '#34d399',
    successBg: 'rgba(52,211,153,0.12)',
    warning: '#fbbf24',
    warningBg: 'rgba(251,191,36,0.12)',
    danger: '#f87171',
    dangerBg: 'rgba(248,113,113,0.12)',
    info: '#60a5fa',
    infoBg: 'rgba(96,165,250,0.12)',
  },
  light: {
    success: '#047454',
    successBg: 'rgba(4,120,87,0.10)',
    warning: '#a64c08',
    warningBg: 'rgba(180,83,9,0.10)',
    danger: '#b91c1c',
    dangerBg: 'rgba(185,28,28,0.10)',
    info: '#1d4ed8',
    infoBg: 'rgba(29,78,216,0.10)',
  },
  nord: {
    success: '#aec69a',
    successBg: 'rgba(163,190,140,0.14)',
    warning: '#ebcb8b',
    warningBg: 'rgba(235,203,139,0.14)',
    danger: '#e2b5a6',
    dangerBg: 'rgba(208,135,112,0.14)',
    info: '#93c6d4',
    infoBg: 'rgba(136,192,208,0.14)',
  },
  solarized: {
    success: '#b6c655',
    successBg: 'rgba(133,153,0,0.16)',
    warning: '#deb64c',
    warningBg: 'rgba(181,137,0,0.16)',
    danger: '#f6a5a3',
    dangerBg: 'rgba(220,50,47,0.16)',
    info: '#91c6eb',
    infoBg: 'rgba(38,139,210,0.16)',
  },
  catppuccin: {
    success: '#a6e3a1',
    successBg: 'rgba(166,227,161,0.14)',
    warning: '#f9e2af',
    warningBg: 'rgba(249,226,175,0.14)',
    danger: '#f38ba8',
    dangerBg: 'rgba(243,139,168,0.14)',
    info: '#89b4fa',
    infoBg: 'rgba(137,180,250,0.14)',
  },
  dracula: {
    success: '#50fa7b',
    successBg: 'rgba(80,250,123,0.14)',
    warning: '#f1fa8c',
    warningBg: 'rgba(241,250,140,0.14)',
    danger: '#ff8e8e',
    dangerBg: 'rgba(255,85,85,0.14)',
    info: '#8be9fd',
    infoBg: 'rgba(139,233,253,0.14)',
  },
}
