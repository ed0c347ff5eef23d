import { type ComponentType, createElement, lazy, useState } from 'react'
import type { AppRoute } from '../navigation/routes.ts'

const fetches: (() => Promise<unknown>)[] = []

/** Like `lazy`, which even for code that is there shows an empty page first, for a third of a second. */
function fetched<Props extends object>(fetch: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let here: ComponentType<Props> | undefined
  const fetchOnce = async () => {
    here = await fetch()
    return { default: here }
  }
  fetches.push(fetchOnce)
  const Later: ComponentType<Props> = lazy(fetchOnce)
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each page, below
  return function Fetched(props) {
    // Another component in its place would begin anew.
    const [Chosen] = useState(() => here ?? Later)
    return createElement(Chosen, props)
  }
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
  records: fetched(async () => (await import('../records/records-page.tsx')).HistoryPage),
  meetings: fetched(async () => (await import('../meetings/meetings-page.tsx')).MeetingModePage),
  conversation: fetched(async () => (await import('../conversation/conversation-page.tsx')).ZaredConversationPage),
  commands: fetched(async () => (await import('../instructions/commands-page.tsx')).CommandsPage),
  dictionary: fetched(async () => (await import('../dictionary/dictionary-page.tsx')).DictionaryPage),
  knowledge: fetched(async () => (await import('../knowledge/knowledge-page.tsx')).KnowledgeBasePage),
  search: fetched(async () => (await import('../search/search-page.tsx')).UnifiedSearchPage),
}

export const SettingsPage = fetched(async () => (await import('../settings/settings-page.tsx')).SettingsModal)

/** Each takes the place of the one before. */
export const DIALOGS = {
  onboarding: fetched(async () => (await import('../onboarding/onboarding-modal.tsx')).OnboardingModal),
  support: fetched(async () => (await import('../support/support-modal.tsx')).SupportModal),
  modelGuide: fetched(async () => (await import('../language/model-guide.tsx')).OllamaGuideModal),
}
