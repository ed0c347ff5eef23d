/** Terminals of Linux desktops, by the class of their windows. */
export const LINUX_TERMINALS: readonly string[] = [
  'xterm',
  'uxterm',
  'urxvt',
  'rxvt',
  'st',
  'st-256color',
  'gnome-terminal',
  'gnome-terminal-server',
  'org.gnome.console',
  'org.gnome.ptyxis',
  'konsole',
  'xfce4-terminal',
  'mate-terminal',
  'lxterminal',
  'qterminal',
  'terminator',
  'tilix',
  'guake',
  'alacritty',
  'kitty',
  'org.wezfurlong.wezterm',
  'com.mitchellh.ghostty',
  'kgx',
  'com.raggesilver.blackbox',
  'io.elementary.terminal',
  'deepin-terminal',
  'yakuake',
  'tilda',
  'sakura',
  'terminology',
  'cool-retro-term',
  'mlterm',
]

/** Ctrl+V means something else there, or nothing. */
export const WINDOWS_PROGRAMS_WITHOUT_PASTE: readonly string[] = [
  'mintty',
  'putty',
  'kitty',
  'MobaXterm',
  'alacritty',
  'wezterm-gui',
  'ghostty',
  'Hyper',
  'Tabby',
  'gvim',
  'nvim-qt',
  'neovide',
]

/** Their screen reads as the focused field, so that output would pass for typed text. */
const TERMINAL_APPS: readonly string[] = [
  'WindowsTerminal',
  'wt',
  'OpenConsole',
  'conhost',
  'cmd',
  'powershell',
  'pwsh',
  'mintty',
  'alacritty',
  'wezterm',
  'wezterm-gui',
  'kitty',
  'ghostty',
  'putty',
  'MobaXterm',
  'Tarnwick',
  'nvim-qt',
  'neovide',
  'gvim',
  'Hyper',
  'Tabby',
  'Warp',
  ...LINUX_TERMINALS,
]

/** Besides the terminals whose typing can be followed. */
const OTHER_TERMINAL_HOSTS: readonly string[] = ['powershell_ise', 'conemu', 'conemu64', 'terminal', 'iterm2', 'iterm']

/** Elsewhere than on Windows code editors go by other names: the class of their windows, or their process. */
const OTHER_EDITOR_NAMES: readonly string[] = [
  'Code - OSS',
  'code-oss',
  'VSCodium',
  'codium',
  'dev.zed.Zed',
  'Sublime Text',
  ...['idea', 'pycharm', 'webstorm', 'rider', 'clion', 'goland', 'studio'].flatMap((name) => [
    name,
    `jetbrains-${name}`,
    `jetbrains-${name}-ce`,
  ]),
]

/** Nothing from these applications is learned, by whatever way it comes. */
const LEARNING_EXCLUDED_APPS: readonly string[] = [
  ...TERMINAL_APPS,
  'Code',
  'Code - Insiders',
  'Cursor',
  'Windsurf',
  'Antigravity',
  'Zed',
  'devenv',
  'idea64',
  'pycharm64',
  'webstorm64',
  'rider64',
  'clion64',
  'goland64',
  'studio64',
  'sublime_text',
  ...OTHER_EDITOR_NAMES,
]

/** What is typed there is learned for that same application alone. */
const APP_SCOPED_LEARNING_APPS: readonly string[] = ['Loomhall Deck']

/** Whole names, whatever their case, with or without ".exe". */
export function isAppExcluded(appName: string | null, list: readonly string[]): boolean {
  const target = baseName(appName ?? '')
  return target !== '' && list.some((entry) => baseName(entry) === target)
}

export function isTerminalApp(appName: string | null): boolean {
  return isAppExcluded(appName, TERMINAL_APPS)
}

/** Where a line break is the Enter key, and Ctrl+C an interruption. */
export function isTerminalHost(appName: string | null): boolean {
  return isTerminalApp(appName) || isAppExcluded(appName, OTHER_TERMINAL_HOSTS)
}

export function shouldLearnFromApp(appName: string | null): boolean {
  return !isAppExcluded(appName, LEARNING_EXCLUDED_APPS)
}

export function isAppScopedLearning(appName: string | null): boolean {
  return isAppExcluded(appName, APP_SCOPED_LEARNING_APPS)
}

export function isTerminalOrDeveloperSurface(appName: string | null): boolean {
  return !shouldLearnFromApp(appName) || isAppScopedLearning(appName)
}

function baseName(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/\.exe$/, '')
}
