import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { currentAccountScope, onAccountScopeChanged } from './account-scope.ts'
import {
  AccountScopedList,
  type CollectionFactory,
  type ListItem,
  shellStoreCollectionFactory,
} from './account-scoped-list.ts'

interface PresetListOptions<Item extends ListItem> {
  /** The list's file name without its ending. */
  name: string
  /** What the log says before the cause. */
  failures: { open: string; save: string }
  presets: () => Item[]
  readLegacy: () => Item[] | undefined
  factory?: CollectionFactory
  /** How stored items and presets make one list; missing presets come last unless this says otherwise. */
  combine?: (stored: readonly Item[], presets: readonly Item[]) => Item[]
  /** Whether a list is stored again as soon as it is loaded; "completed" means when presets were missing. */
  savesLoaded?: 'always' | 'completed' | 'never'
}

const log = getLogger('AccountScope')

/**
 * An account's own items beside the presets that every account has. It follows the account in use.
 * A list that could not be read is never written over: changes stay in memory.
 */
export class PresetList<Item extends ListItem> {
  readonly #options: PresetListOptions<Item>
  readonly #store: AccountScopedList<Item>
  #items: Item[] = []
  /** Whether the account's list was read, and so may be written over. */
  #isRead = false

  constructor(options: PresetListOptions<Item>) {
    this.#options = options
    const { name, readLegacy, factory = shellStoreCollectionFactory } = options
    this.#store = new AccountScopedList<Item>({ name, factory, readLegacy })
    this.#load()
  }

  get items(): readonly Item[] {
    return this.#items
  }

  find(id: string): Item | undefined {
    return this.#items.find((item) => item.id === id)
  }

  /** Calls back before the next account's list is loaded and after. Answers what ends it. */
  followAccount(listener: { onLeaving?: () => void; onLoaded?: () => void } = {}): () => void {
    return onAccountScopeChanged(() => {
      listener.onLeaving?.()
      this.#load()
      listener.onLoaded?.()
    })
  }

  /** Takes the place of the item with the same id, or the last place. */
  put(item: Item): void {
    this.replace(
      this.find(item.id) ? this.#items.map((other) => (other.id === item.id ? item : other)) : [...this.#items, item],
    )
  }

  remove(id: string): void {
    this.replace(this.#items.filter((item) => item.id !== id))
  }

  /** For a change that came from another device, which never touches a preset. */
  putRemote(item: Item): void {
    if (!this.find(item.id)?.isBuiltin) this.put(item)
  }

  /** Answers whether there was such an item of the account's own. */
  removeOwn(id: string): boolean {
    const item = this.find(id)
    if (!item || item.isBuiltin) return false
    this.remove(id)
    return true
  }

  /** Nothing changes when it can't be stored: a change in memory alone would be gone at the next start. */
  replace(items: readonly Item[]): void {
    const before = this.#items
    this.#items = [...items]
    if (!this.#isRead) return
    try {
      this.#store.save(this.#items)
    } catch (thrown) {
      this.#items = before
      log.warn(`${this.#options.failures.save}: ${causeOf(thrown)}`)
      throw thrown
    }
  }

  #load(): void {
    const stored = this.#open()
    if (stored === null) {
      this.#items = this.#options.presets()
      return
    }
    const items = this.#combine(stored ?? [])
    const { savesLoaded = 'always' } = this.#options
    const isCompleted = stored !== undefined && items.length > stored.length
    this.#items = items
    if (savesLoaded === 'never' || (savesLoaded === 'completed' && !isCompleted)) return
    try {
      this.replace(items)
    } catch {
      // The next change stores them too.
    }
  }

  /** The stored items, nothing where none were stored, null where they can't be read. */
  #open(): Item[] | undefined | null {
    this.#isRead = false
    try {
      const stored = this.#store.open(currentAccountScope())
      this.#isRead = true
      return stored
    } catch (thrown) {
      log.warn(`${this.#options.failures.open}: ${causeOf(thrown)}`)
      return null
    }
  }

  #combine(stored: readonly Item[]): Item[] {
    const { combine = withPresets, presets } = this.#options
    return combine(stored, presets())
  }
}

function withPresets<Item extends ListItem>(items: readonly Item[], presets: readonly Item[]): Item[] {
  const known = new Set(items.map((item) => item.id))
  return [...items, ...presets.filter((preset) => !known.has(preset.id))]
}
