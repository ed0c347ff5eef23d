import type { AppRoute } from './routes.ts'

/**
 * What this version can show. A route that is missing here has no entry in the sidebar and no link
 * from other pages; naming it, with its page in `pages.ts`, opens all of them.
 */
const ROUTES: readonly AppRoute[] = ['home', 'records', 'dictionary', 'search', 'settings']

export function hasPage(route: AppRoute): boolean {
  return ROUTES.includes(route)
}

/** Whether live captions and the transcription of files can be started from the window. */
export const HAS_CAPTIONS = false
export const HAS_FILE_TRANSCRIPTION = false
