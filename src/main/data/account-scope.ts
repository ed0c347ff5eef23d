import { causeOf } from '../../shared/errors.ts'
import { Listeners } from '../system/listeners.ts'
import { getLogger } from '../system/logger.ts'

/** The owner of what is made before anyone signs in; every other scope id is an account's user id. */
export const LOCAL_SCOPE_ID = '_local'

const log = getLogger('AccountScope')
const listeners = new Listeners<string>((thrown) => log.warn(`Account scope listener failed: ${causeOf(thrown)}`))
let currentScope = LOCAL_SCOPE_ID

/** A scope id names a folder, so it must not lead anywhere else. */
export function isValidScopeId(scopeId: string): boolean {
  return scopeId !== '' && !/[/\\]|\.\./.test(scopeId)
}

export function currentAccountScope(): string {
  return currentScope
}

export function onAccountScopeChanged(listener: (scopeId: string) => void): () => void {
  return listeners.add(listener)
}

/** For the database alone, after it has switched. A listener's failure never undoes the switch. */
export function emitAccountScopeChanged(scopeId: string): void {
  if (scopeId === currentScope) return
  currentScope = scopeId
  listeners.tell(scopeId)
}
