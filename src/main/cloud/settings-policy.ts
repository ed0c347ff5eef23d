import type { ConfigValues } from '../../shared/settings/config.ts'
import type { RemoteRow } from './remote-port.ts'

export const SYNCED_CONFIG_KEYS = ['language', 'theme', 'defaultLLMAction', 'activeInstructionId'] as const
export type LocalSettings = Pick<ConfigValues, (typeof SYNCED_CONFIG_KEYS)[number]>

/** What both sides know; every other language and theme stays on its device. */
const SHARED_LOCALES: readonly unknown[] = ['ko', 'en']
const REMOTE_THEMES: Readonly<Record<string, string>> = { auto: 'system', light: 'light', dark: 'dark' }

export function toRemoteSettings(
  { language, theme, defaultLLMAction }: LocalSettings,
  keys: readonly (keyof LocalSettings)[] = SYNCED_CONFIG_KEYS,
): RemoteRow {
  return {
    ...(keys.includes('language') && isSharedLocale(language) && { locale: language }),
    ...(keys.includes('theme') && isSharedTheme(theme) && { theme_mode: REMOTE_THEMES[theme] }),
    ...(keys.includes('defaultLLMAction') && { auto_polish_enabled: defaultLLMAction !== 'none' }),
  }
}

export function remoteToLocalPatch(
  row: RemoteRow,
  local: LocalSettings,
  userInstructionIds: ReadonlySet<string>,
): Partial<Record<keyof LocalSettings, string>> {
  const patch: Partial<Record<keyof LocalSettings, string>> = {}
  const { locale, theme_mode: themeMode, auto_polish_enabled: polishes, active_instruction_id: active } = row
  if (isSharedLocale(local.language) && isSharedLocale(locale) && locale !== local.language) patch.language = locale
  const theme = remoteThemeToLocal(themeMode)
  if (theme && theme !== local.theme && isSharedTheme(local.theme)) patch.theme = theme
  const isKnown = typeof active === 'string' && userInstructionIds.has(active)
  const isNew = isKnown && active !== local.activeInstructionId
  const isGone = active === null && userInstructionIds.has(local.activeInstructionId)
  if (polishes === false && local.defaultLLMAction !== 'none') patch.defaultLLMAction = 'none'
  if (polishes === true && local.defaultLLMAction === 'none') patch.defaultLLMAction = 'refine'
  if (isNew) patch.activeInstructionId = active
  if (isGone) patch.activeInstructionId = ''
  return patch
}

/** The id is null where the server's active instruction has to be cleared; null for nothing to send. */
type ActiveInstructionPush = { instructionId: string | null } | null

export function resolveActiveInstructionPush(
  local: string,
  remoteActive: string | null,
  userInstructionIds: ReadonlySet<string>,
): ActiveInstructionPush {
  if (userInstructionIds.has(local)) return local === remoteActive ? null : { instructionId: local }
  // A preset is active here, which the phone doesn't have. One of the phone's that isn't known here yet stays.
  const mustClear = remoteActive !== null && (local === '' || userInstructionIds.has(remoteActive))
  return mustClear ? { instructionId: null } : null
}

type ActiveInstructionStep =
  { kind: 'none' } | { kind: 'defer'; instructionId: string } | { kind: 'rpc'; instructionId: string | null }

/** The server can make an instruction the active one only once it has it. */
export function planActiveInstructionStep(
  push: ActiveInstructionPush,
  unsyncedInstructionIds: ReadonlySet<string>,
): ActiveInstructionStep {
  if (!push) return { kind: 'none' }
  const { instructionId } = push
  const isUnsynced = instructionId !== null && unsyncedInstructionIds.has(instructionId)
  return isUnsynced ? { kind: 'defer', instructionId } : { kind: 'rpc', instructionId }
}

function isSharedLocale(value: unknown): value is string {
  return SHARED_LOCALES.includes(value)
}

function isSharedTheme(theme: string): boolean {
  return Object.hasOwn(REMOTE_THEMES, theme)
}

function remoteThemeToLocal(themeMode: unknown): string | undefined {
  return Object.keys(REMOTE_THEMES).find((theme) => REMOTE_THEMES[theme] === themeMode)
}
