import { useSyncExternalStore } from 'react'
import type { KeySigns } from '../../shared/keys/display.ts'

let newest: KeySigns = new Map()
const users = new Set<() => void>()

export function publishKeySigns(signs: KeySigns): void {
  if (signs.size === newest.size && [...signs].every(([code, sign]) => newest.get(code) === sign)) return
  newest = signs
  for (const redraw of users) redraw()
}

function subscribe(redraw: () => void): () => void {
  users.add(redraw)
  return () => users.delete(redraw)
}

/** What the keys for signs write on the user's keyboard. */
export function useKeySigns(): KeySigns {
  return useSyncExternalStore(subscribe, () => newest)
}
