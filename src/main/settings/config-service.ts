import { setTimeout as pause } from 'node:timers/promises'
import { causeOf } from '../../shared/errors.ts'
import type { KeyBindingMap } from '../../shared/keys/actions.ts'
import { decodeKeyBindingMap } from '../../shared/keys/stored-map.ts'
import type { ConfigChangedEvent, ConfigValue, ConfigValues } from '../../shared/settings/config.ts'
import { isBusy } from '../system/atomic-file.ts'
import { Listeners } from '../system/listeners.ts'
import { getLogger } from '../system/logger.ts'
import { openConfigDocument } from './config-document.ts'
import { type ConfigDocument, type ConfigStore, createConfigStore, defaultDocument, defaultOf } from './config-store.ts'
import { migrateKeyBindings, migrateOnlineServer, migrateSuggestionTuning } from './migrations.ts'

const log = getLogger('ConfigService')

const OPENING_TRIES = 10
const OPENING_PAUSE_MS = 200

/** The value is stored by then: a subscriber that fails must not hide that. */
const subscribers = new Listeners<ConfigChangedEvent>((thrown, { key }) =>
  log.error(`A subscriber failed on the change of "${key}": ${causeOf(thrown)}`),
)
let activeStore: ConfigStore | undefined

/** Loads the stored settings and brings them up to date before anyone can read them. */
export async function initConfigService(): Promise<void> {
  const { document, save } = await openPatiently()
  const migrated = createConfigStore(document)
  migrateKeyBindings(migrated)
  migrateSuggestionTuning(migrated)
  migrateOnlineServer(migrated)
  const settings = migrated.getAll()
  try {
    save(settings)
  } catch (thrown) {
    // A read-only folder must not cost the user the settings that could be read.
    log.error(`Settings cannot be saved: ${causeOf(thrown)}`)
  }
  activeStore = createConfigStore(settings, save)
  log.info('ConfigService initialized')
}

/**
 * A scanner may hold the file for longer right after the login. Without it the whole run would have the
 * default language, hotkeys and login item.
 */
async function openPatiently(): Promise<ReturnType<typeof openConfigDocument>> {
  for (let attempt = 1; ; attempt++) {
    try {
      return openConfigDocument()
    } catch (thrown) {
      if (attempt === OPENING_TRIES || !isBusy(thrown)) throw thrown
      await pause(OPENING_PAUSE_MS)
    }
  }
}

/** Makes a document that is never written to disk the active one. */
export function initInMemoryConfig(overrides: Partial<ConfigValues> & ConfigDocument = {}): void {
  activeStore = createConfigStore({ ...defaultDocument(), ...structuredClone(overrides) })
}

/** None before loading and before any write. */
export function getConfigService(): ConfigStore | undefined {
  return activeStore
}

export function configGet<Key extends string>(key: Key): ConfigValue<Key> {
  if (activeStore) return activeStore.get(key) as ConfigValue<Key>
  log.warn(`ConfigService not initialized, returning default for "${key}"`)
  return structuredClone(defaultOf(key)) as ConfigValue<Key>
}

/** Stores the value, then tells the subscribers, also when the value is the same as before. */
export function configSet<Key extends string>(key: Key, value: ConfigValue<Key>): void {
  if (!activeStore) {
    log.warn(`ConfigService not initialized — using in-memory store for "${key}"`)
    initInMemoryConfig()
  }
  const previousValue = configGet(key)
  try {
    activeStore?.set(key, value)
  } catch (thrown) {
    log.error(`"${key}" can't be stored: ${causeOf(thrown)}`)
    throw thrown
  }
  subscribers.tell({ key, value, previousValue })
  log.debug(`Config changed: ${key}`)
}

export function configGetAll(): ConfigDocument {
  return activeStore ? activeStore.getAll() : defaultDocument()
}

/** Back to the default, for one key or for the whole document. Subscribers are not told. */
export function configReset(key?: string): void {
  if (!activeStore) return
  if (key === undefined) activeStore.replaceAll(defaultDocument())
  else activeStore.set(key, defaultOf(key))
}

export function onConfigChanged(listener: (event: ConfigChangedEvent) => void): () => void {
  return subscribers.add(listener)
}

/** Every action is present; an empty list is an action without a shortcut. */
export function loadKeyBindings(): KeyBindingMap {
  return decodeKeyBindingMap(configGet('keyBindings')).map
}

/** Answers the map as it was stored. */
export function saveKeyBindings(map: KeyBindingMap): KeyBindingMap {
  const decoded = decodeKeyBindingMap(map).map
  configSet('keyBindings', decoded)
  return decoded
}
