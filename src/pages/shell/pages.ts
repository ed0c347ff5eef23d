import { type ComponentType, lazy } from 'react'
import type { AppRoute } from '../navigation/routes.ts'

const fetches: (() => Promise<unknown>)[] = []

const fetched: typeof lazy = (fetch) => {
  fetches.push(fetch)
  return lazy(fetch)
}

/** Fetches the code of all pages while nothing else is to do, so that the first click on each finds it there. */
export async function fetchPagesWhenIdle(): Promise<void> {
  for (const fetch of fetches) {
    await new Promise((resolve) => window.requestIdleCallback(resolve))
    await fetch().catch(() => {})
  }
}

/** The pages that are fetched on first use, or before. */
export const PAGES: Partial<Record<AppRoute, ComponentType>> = {
  records: fetched(() => import('../records/records-page.tsx').then(({ HistoryPage }) => ({ default: HistoryPage }))),
  meetings: fetched(() =>
    import('../meetings/meetings-page.tsx').then(({ MeetingModePage }) => ({ default: MeetingModePage })),
  ),
  conversation: fetched(() =>
    import('../conversation/conversation-page.tsx').then(({ ZaredConversationPage }) => ({
      default: ZaredConversationPage,
    })),
  ),
  commands: fetched(() =>
    import('../instructions/commands-page.tsx').then(({ CommandsPage }) => ({ default: CommandsPage })),
  ),
  dictionary: fetched(() =>
    import('../dictionary/dictionary-page.tsx').then(({ DictionaryPage }) => ({ default: DictionaryPage })),
  ),
  knowledge: fetched(() =>
    import('../knowledge/knowledge-page.tsx').then(({ KnowledgeBasePage }) => ({ default: KnowledgeBasePage })),
  ),
  search: fetched(() =>
    import('../search/search-page.tsx').then(({ UnifiedSearchPage }) => ({ default: UnifiedSearchPage })),
  ),
}

export const SettingsPage = fetched(() =>
  import('../settings/settings-page.tsx').then(({ SettingsModal }) => ({ default: SettingsModal })),
)

/** Each takes the place of the one before. */
export const DIALOGS = {
  onboarding: fetched(() =>
    import('../onboarding/onboarding-modal.tsx').then(({ OnboardingModal }) => ({ default: OnboardingModal })),
  ),
  support: fetched(() =>
    import('../support/support-modal.tsx').then(({ SupportModal }) => ({ default: SupportModal })),
  ),
  modelGuide: fetched(() =>
    import('../language/model-guide.tsx').then(({ OllamaGuideModal }) => ({ default: OllamaGuideModal })),
  ),
}
