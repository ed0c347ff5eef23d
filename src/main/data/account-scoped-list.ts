import { join } from 'node:path'
import { app } from 'electron'
import { isRecord } from '../../shared/is-record.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { readStoredDocument } from '../system/stored-document.ts'
import { isValidScopeId, LOCAL_SCOPE_ID } from './account-scope.ts'

export interface ListItem {
  id: string
  /** A preset of the owning service, not the user's own. */
  isBuiltin: boolean
}

/** One list of one scope, with its flags. */
interface ListCollection<Item> {
  load(): Item[] | undefined
  save(items: readonly Item[]): void
  getMeta(key: string): string | undefined
  setMeta(key: string, value: string): void
}

export type CollectionFactory = <Item>(name: string, scopeId: string) => ListCollection<Item>

interface AccountScopedListOptions<Item> {
  /** The list's file name without its ending. */
  name: string
  factory: CollectionFactory
  /** The machine-wide list from before lists belonged to accounts. */
  readLegacy: () => Item[] | undefined
}

interface ListDocument<Item> {
  items: Item[] | null
  meta: Record<string, string>
}

const log = getLogger('AccountScope')

/** In the local scope: the legacy list has been considered. */
const LEGACY_MIGRATED = 'legacyMigrated'
/** In an account's scope: it has had its one chance to take the local items. */
const LOCAL_IMPORTED = 'localImported'
/** In the local scope: the account that took its items. */
const CLAIMED_BY = 'claimedBy'

/**
 * Keeps each list as a document beside the scope's database. A file that can't be read for now fails the
 * opening instead of being written over.
 */
export function shellStoreCollectionFactory<Item>(name: string, scopeId: string): ListCollection<Item> {
  if (!isValidScopeId(scopeId)) throw new Error(`Invalid account scope id: "${scopeId}"`)
  const path = join(app.getPath('userData'), 'users', scopeId, `${name}.json`)
  let document = readDocument<Item>(path)
  const replace = (changed: ListDocument<Item>) => {
    writeFileAtomically(path, JSON.stringify(changed, null, 2))
    document = changed
  }
  return {
    load: () => (document.items ? structuredClone(document.items) : undefined),
    save: (items) => replace({ ...document, items: structuredClone([...items]) }),
    getMeta: (key) => (Object.hasOwn(document.meta, key) ? document.meta[key] : undefined),
    setMeta: (key, value) => replace({ ...document, meta: { ...document.meta, [key]: value } }),
  }
}

function readDocument<Item>(path: string): ListDocument<Item> {
  const stored = readStoredDocument(path)?.document as Partial<ListDocument<Item>> | undefined
  return {
    // One that is damaged must not take the others along.
    items: Array.isArray(stored?.items) ? stored.items.filter((item) => isRecord(item) && 'id' in item) : null,
    meta: isRecord(stored?.meta) ? stored.meta : {},
  }
}

/**
 * A list that every account has for itself. What was made before anyone signed in goes once to the first
 * account that opens the list, and to no other.
 */
export class AccountScopedList<Item extends ListItem> {
  readonly #options: AccountScopedListOptions<Item>
  #open: { collection: ListCollection<Item>; scopeId: string } | undefined

  constructor(options: AccountScopedListOptions<Item>) {
    this.#options = options
  }

  /** Of the list that `save` writes to. It stays the previous one when another can't be opened. */
  get scopeId(): string | undefined {
    return this.#open?.scopeId
  }

  open(scopeId: string): Item[] | undefined {
    const collection = this.openCollection(scopeId)
    if (scopeId !== LOCAL_SCOPE_ID && collection.getMeta(LOCAL_IMPORTED) !== '1') {
      this.importFromLocal(collection, scopeId)
      collection.setMeta(LOCAL_IMPORTED, '1')
    }
    const items = collection.load()
    this.#open = { collection, scopeId }
    return items
  }

  save(items: readonly Item[]): void {
    if (!this.#open) throw new Error(`${this.#options.name}: account scope is not open`)
    this.#open.collection.save(items)
  }

  openCollection(scopeId: string): ListCollection<Item> {
    const { name, factory, readLegacy } = this.#options
    const collection = factory<Item>(name, scopeId)
    if (scopeId === LOCAL_SCOPE_ID && collection.getMeta(LEGACY_MIGRATED) !== '1') {
      const legacy = collection.load() ? undefined : readLegacy()
      if (legacy?.length) collection.save(legacy)
      collection.setMeta(LEGACY_MIGRATED, '1')
    }
    return collection
  }

  importFromLocal(target: ListCollection<Item>, scopeId: string): void {
    const local = this.openCollection(LOCAL_SCOPE_ID)
    if ((local.getMeta(CLAIMED_BY) ?? scopeId) !== scopeId) return
    // Before they are copied: a process killed in between must not leave them to a second account.
    local.setMeta(CLAIMED_BY, scopeId)
    const items = (local.load() ?? []).filter((item) => item.isBuiltin !== true)
    if (items.length === 0) return
    const present = target.load() ?? []
    target.save([...present, ...items.filter(({ id }) => !present.some((item) => item.id === id))])
    log.info(`${this.#options.name}: imported ${items.length} local-mode item(s) into ${scopeId}`)
  }
}
