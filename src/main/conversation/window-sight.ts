import { getMainWindow } from '../ipc/main-window-reference.ts'

/** Whether the user sees the main window, or could by moving others aside. */
export interface WindowSight {
  isSeen(): boolean
  /** Answers how to stop waiting for it. */
  onceLost(listener: () => void): () => void
}

export const mainWindowSight: WindowSight = {
  isSeen() {
    const window = getMainWindow()
    return Boolean(window && !window.isDestroyed() && window.isVisible() && !window.isMinimized())
  },
  onceLost(listener) {
    const window = getMainWindow()
    const events = ['hide', 'minimize', 'closed'] as const
    for (const event of events) window?.on(event as 'hide', listener)
    return () => {
      for (const event of events) window?.off(event as 'hide', listener)
    }
  },
}
