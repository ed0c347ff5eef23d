import { isRecord } from '../../shared/is-record.ts'
import { CONFIG_DEFAULTS, type ConfigKey, type ConfigValues } from '../../shared/settings/config.ts'
import { type ConfigDocument, defaultOf } from './config-store.ts'

type OptionalKey = { [Key in ConfigKey]: null extends ConfigValues[Key] ? Key : never }[ConfigKey]

const isText = (value: unknown) => typeof value === 'string'
const isNumber = (value: unknown) => typeof value === 'number'

/** What may stand where the default is "not chosen", which tells no type. */
const OPTIONAL_VALUES: Record<OptionalKey, (value: unknown) => boolean> = {
  captionOverlayPosition: (value) => isRecord(value) && isNumber(value.x) && isNumber(value.y),
  mainWindowSize: (value) => isRecord(value) && isNumber(value.width) && isNumber(value.height),
  selectedDeviceId: isText,
  captionSttModelId: isText,
  appUsageMode: isText,
  authToken: isText,
  userEmail: isText,
  activeChainId: isText,
  cloudSyncLastAt: isNumber,
  deviceInstallationId: isText,
  skippedUpdateVersion: isText,
  suggestionModelId: isText,
  linuxFont: isText,
}
/** Emptied by the user, they mean "whatever there is"; no other text with a default has a use for nothing. */
const MAY_BE_EMPTY: readonly string[] = ['llmModelId', 'ollamaServerUrl'] satisfies ConfigKey[]
const TEXT_LISTS: readonly string[] = ['inputExcludedApps', 'typoIgnoredWords'] satisfies ConfigKey[]

/**
 * The settings with their defaults in place of values of another type: those break the very page on which
 * the user could correct them. `onReplaced` hears of each.
 */
export function withUsableValues(document: ConfigDocument, onReplaced: (key: string) => void): ConfigDocument {
  const usable = { ...document }
  for (const key of Object.keys(CONFIG_DEFAULTS)) {
    const value = usable[key]
    const mended = mend(key, value)
    if (mended === value) continue
    usable[key] = mended
    onReplaced(key)
  }
  return usable
}

/** The value itself where nothing is wrong with it. */
function mend(key: string, value: unknown): unknown {
  const fallback = structuredClone(defaultOf(key))
  if (fallback === null) return value === null || OPTIONAL_VALUES[key as OptionalKey](value) ? value : null
  if (Array.isArray(fallback)) {
    if (!Array.isArray(value)) return fallback
    return TEXT_LISTS.includes(key) && !value.every(isText) ? value.filter(isText) : value
  }
  if (isRecord(fallback)) {
    if (!isRecord(value)) return fallback
    return key === 'sttProviderConfigs' ? mendProviders(value, fallback) : value
  }
  if (value === '' && !MAY_BE_EMPTY.includes(key)) return fallback
  return typeof value === typeof fallback ? value : fallback
}

function mendProviders(providers: ConfigDocument, fallback: ConfigDocument): ConfigDocument {
  const isUsable = (config: unknown) =>
    isRecord(config) && ['modelId', 'apiKey', 'baseUrl'].every((name) => !(name in config) || isText(config[name]))
  if (Object.values(providers).every(isUsable)) return providers
  const mended = Object.entries(providers).flatMap(([id, config]) => {
    if (!isRecord(config)) return []
    const defaults = isRecord(fallback[id]) ? fallback[id] : {}
    const members = Object.entries(config).map(([name, value]) => [
      name,
      name in defaults && !isText(value) ? defaults[name] : value,
    ])
    return [[id, Object.fromEntries(members)]]
  })
  return Object.fromEntries(mended)
}
