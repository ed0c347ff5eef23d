import { type ComponentType, lazy } from 'react'
import type { AppRoute } from '../navigation/routes.ts'

/** The pages that are fetched on first use. */
export const PAGES: Partial<Record<AppRoute, ComponentType>> = {
  records: lazy(() => import('../records/records-page.tsx').then((module) => ({ default: module.HistoryPage }))),
  meetings: lazy(() => import('../meetings/meetings-page.tsx').then((module) => ({ default: module.MeetingModePage }))),
  conversation: lazy(() =>
    import('../conversation/conversation-page.tsx').then((module) => ({ default: module.ZaredConversationPage })),
  ),
  commands: lazy(() =>
    import('../instructions/commands-page.tsx').then((module) => ({ default: module.CommandsPage })),
  ),
  dictionary: lazy(() =>
    import('../dictionary/dictionary-page.tsx').then((module) => ({ default: module.DictionaryPage })),
  ),
  knowledge: lazy(() =>
    import('../knowledge/knowledge-page.tsx').then((module) => ({ default: module.KnowledgeBasePage })),
  ),
  search: lazy(() => import('../search/search-page.tsx').then((module) => ({ default: module.UnifiedSearchPage }))),
}

export const SettingsPage = lazy(() =>
  import('../settings/settings-page.tsx').then((module) => ({ default: module.SettingsModal })),
)

/** Each takes the place of the one before. */
export const DIALOGS = {
  onboarding: lazy(() =>
    import('../onboarding/onboarding-modal.tsx').then((module) => ({ default: module.OnboardingModal })),
  ),
  support: lazy(() => import('../support/support-modal.tsx').then((module) => ({ default: module.SupportModal }))),
  modelGuide: lazy(() =>
    import('../language/model-guide.tsx').then((module) => ({ default: module.OllamaGuideModal })),
  ),
}
