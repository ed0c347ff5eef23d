import { useSyncExternalStore } from 'react'
import type { KeyBindingMap } from '../../shared/keys/actions.ts'
import { desktopApi, follow } from '../desktop-api.ts'

/** One subscription for the whole window, however many components show a shortcut. */
let newest: KeyBindingMap | undefined
let isSubscribed = false
const users = new Set<() => void>()

function publish(map: KeyBindingMap): void {
  newest = map
  for (const redraw of users) redraw()
}

function subscribe(redraw: () => void): () => void {
  users.add(redraw)
  if (!isSubscribed) {
    isSubscribed = true
    const { keybinding } = desktopApi
    follow(keybinding.getMap(), (listener) => keybinding.onChanged(({ map }) => listener(map)), publish)
  }
  return () => users.delete(redraw)
}

/** The stored shortcuts, or undefined until they have arrived. */
export function useKeyBindingMap(): KeyBindingMap | undefined {
  return useSyncExternalStore(subscribe, () => newest)
}
