import { type ComponentType, lazy } from 'react'
import type { AppRoute } from './routes.ts'

/**
 * The pages that the window can show, fetched on first use. A route without a page has no entry in
 * the sidebar and no link from other pages; adding its page here opens all of them.
 */
export const PAGES: Partial<Record<AppRoute, ComponentType>> = {
  records: lazy(() => import('../records/records-page.tsx').then((module) => ({ default: module.HistoryPage }))),
  dictionary: lazy(() =>
    import('../dictionary/dictionary-page.tsx').then((module) => ({ default: module.DictionaryPage })),
  ),
  search: lazy(() => import('../search/search-page.tsx').then((module) => ({ default: module.UnifiedSearchPage }))),
}

export const SettingsPage = lazy(() =>
  import('../settings/settings-page.tsx').then((module) => ({ default: module.SettingsModal })),
)

export function hasPage(route: AppRoute): boolean {
  return route === 'home' || route === 'settings' || route in PAGES
}

/** Whether live captions and the transcription of files can be started from the window. */
export const HAS_CAPTIONS = false
export const HAS_FILE_TRANSCRIPTION = false
