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
  /** Hears of items that join an account later than its first ones, because its other devices lack them. */
  onJoined?: (item: Item) => void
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
/** In the local scope: the account that took its first items. */
const CLAIMED_BY = 'claimedBy'
/** In the local scope: the account that was used last, whose user made the items that follow. */
const LAST_ACCOUNT = 'lastAccount'
/** In the local scope, as JSON: whose each item is. */
const OWNERS = 'owners'

type Owners = Record<string, { account: string; isCopied: boolean }>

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
 * account that opens the list, what is made while an account is signed out to that one, and nothing to any other.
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
    if (scopeId !== LOCAL_SCOPE_ID) this.importFromLocal(collection, scopeId)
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
    const { name, onJoined } = this.#options
    const local = this.openCollection(LOCAL_SCOPE_ID)
    const items = (local.load() ?? []).filter((item) => item.isBuiltin !== true)
    const owners = readOwners(local, items, scopeId)
    // Claimed before they are copied: a process killed in between must not leave them to a second account.
    putMeta(local, CLAIMED_BY, local.getMeta(CLAIMED_BY) ?? scopeId)
    putMeta(local, OWNERS, JSON.stringify(owners))
    putMeta(local, LAST_ACCOUNT, scopeId)

    const hasFirst = target.getMeta(LOCAL_IMPORTED) === '1'
    const taken = items.filter(({ id }) => owners[id]?.account === scopeId && !(hasFirst && owners[id].isCopied))
    const present = target.load() ?? []
    const joining = taken.filter(({ id }) => !present.some((item) => item.id === id))
    if (joining.length > 0) {
      target.save([...present, ...joining])
      log.info(`${name}: imported ${joining.length} local-mode item(s) into ${scopeId}`)
    }
    putMeta(target, LOCAL_IMPORTED, '1')
    for (const { id } of taken) owners[id] = { account: scopeId, isCopied: true }
    putMeta(local, OWNERS, JSON.stringify(owners))
    if (hasFirst) for (const item of joining) onJoined?.(item)
  }
}

function readOwners(local: ListCollection<ListItem>, items: readonly ListItem[], scopeId: string): Owners {
  const claimant = local.getMeta(CLAIMED_BY)
  const stored = local.getMeta(OWNERS)
  const owners: Owners = stored ? JSON.parse(stored) : {}
  // Earlier versions noted only who took what there was.
  const isCopied = stored === undefined && claimant !== undefined
  const account = local.getMeta(LAST_ACCOUNT) ?? claimant ?? scopeId
  for (const { id } of items) owners[id] ??= { account, isCopied }
  return owners
}

/** Each change rewrites the whole document. */
function putMeta(collection: ListCollection<ListItem>, key: string, value: string): void {
  if (collection.getMeta(key) !== value) collection.setMeta(key, value)
}
