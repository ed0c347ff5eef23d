import { session, type WebContents } from 'electron'
import { getMainWindow } from '../ipc/main-window-reference.ts'

/** Pages get what they use and nothing else, and ask nobody for anything by themselves. Call before the first window. */
export function limitPages(): void {
  const { defaultSession } = session
  // Electron would fetch its dictionary from Google, and no window offers its corrections.
  defaultSession.setSpellCheckerLanguages([])
  defaultSession.setPermissionRequestHandler((page, permission, answer, details) =>
    answer(mayUse(page, permission, 'mediaTypes' in details ? details.mediaTypes : [])),
  )
  defaultSession.setPermissionCheckHandler((page, permission, _origin, { mediaType }) =>
    mayUse(page, permission, [mediaType]),
  )
}

/** Conversations need the microphone, captions what the computer plays, and "Copy" the way into the clipboard. */
function mayUse(page: WebContents | null, permission: string, media: readonly unknown[] = []): boolean {
  if (permission === 'clipboard-sanitized-write') return true
  if (page === null || page !== getMainWindow()?.webContents) return false
  return permission === 'display-capture' || (permission === 'media' && !media.includes('video'))
}
