import { Suspense, useEffect, useRef, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { HomePage } from '../home/home-page.tsx'
import { useAppNavigation, useRouteRequest } from '../navigation/navigation.tsx'
import { type AppRoute, DEFAULT_SETTINGS_TAB, PRIMARY_ROUTES, type SettingsTabId } from '../navigation/routes.ts'
import {
  OPEN_MODEL_GUIDE_EVENT,
  OPEN_SETTINGS_EVENT,
  openModelGuide,
  readOpenSettingsTab,
} from '../navigation/window-events.ts'
import { shortcutKey } from '../shortcut-key.ts'
import { isTypingTarget } from '../ui/typing-target.ts'
import { AccountAlert } from './account-alert.tsx'
import { PageArea } from './page-area.tsx'
import { PageBoundary } from './page-boundary.tsx'
import { DIALOGS, fetchPagesWhenIdle, PAGES, SettingsPage } from './pages.ts'
import classes from './shell.module.css'
import { AppSidebar } from './sidebar.tsx'
import { TitleBar } from './title-bar.tsx'
import { VoiceAlert } from './voice-alert.tsx'

/** The start needs the machine for itself. */
const PAGES_FETCHED_AFTER_MS = 500

export function Shell() {
  const { route, seq, navigate, back } = useAppNavigation()
  const [settingsTab, setSettingsTab] = useState<SettingsTabId>(DEFAULT_SETTINGS_TAB)
  const [dialog, setDialog] = useState<keyof typeof DIALOGS | null>(null)
  const content = useRef<HTMLDivElement>(null)

  useRouteRequest('settings', (params) => {
    if (params.settingsTab) setSettingsTab(params.settingsTab)
  })

  useEffect(() => {
    const openSettings = (event: Event) => navigate('settings', { settingsTab: readOpenSettingsTab(event) })
    const openGuide = () => setDialog('modelGuide')
    window.addEventListener(OPEN_SETTINGS_EVENT, openSettings)
    window.addEventListener(OPEN_MODEL_GUIDE_EVENT, openGuide)
    return () => {
      window.removeEventListener(OPEN_SETTINGS_EVENT, openSettings)
      window.removeEventListener(OPEN_MODEL_GUIDE_EVENT, openGuide)
    }
  }, [navigate])

  useEffect(() => {
    const timer = setTimeout(() => void fetchPagesWhenIdle(), PAGES_FETCHED_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])

  // Whoever goes to a page wants to see it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each navigation
  useEffect(() => setDialog(null), [seq])

  useEffect(
    () =>
      whenAnswered(desktopApi.config.getAll(), ({ onboardingCompleted }) => {
        if (onboardingCompleted === false) setDialog('onboarding')
      }),
    [],
  )

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // What is behind a dialog stays as it is, and so does what was typed into the dialog.
      if (document.querySelector('[aria-modal="true"]')) return
      if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return
      const target = routeOfShortcut(event)
      if (!target) return
      event.preventDefault()
      if (target !== 'search' || route !== 'search') navigate(target)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [navigate, route])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each page starts at its top
  useEffect(() => {
    content.current?.scrollTo({ top: 0 })
  }, [route])

  const openSettingsTab = (settingsTab: SettingsTabId) => navigate('settings', { settingsTab })
  const Dialog = dialog && DIALOGS[dialog]
  return (
    <div className={classes.frame}>
      <TitleBar />
      <div className={classes.row}>
        <AppSidebar onOpenSupport={() => setDialog('support')} onOpenOllamaGuide={openModelGuide} />
        <PageArea viewport={content}>
          <PageBoundary seq={seq}>
            <Suspense fallback={null}>
              <CurrentPage route={route} settingsTab={settingsTab} onCloseSettings={back} />
              <FocusOnPage seq={seq} />
            </Suspense>
          </PageBoundary>
        </PageArea>
      </div>
      {Dialog && (
        <Suspense fallback={null}>
          <Dialog onClose={() => setDialog(null)} />
        </Suspense>
      )}
      <AccountAlert onOpenSettings={openSettingsTab} />
      <VoiceAlert onOpenSettings={openSettingsTab} />
    </div>
  )
}

/** Whoever opens a page with the keyboard, or hears it read, goes on there and not behind the sidebar's entry. */
function FocusOnPage({ seq }: { seq: number }) {
  const atStart = useRef(seq)
  useEffect(() => {
    // Many pages choose a better place themselves.
    if (seq === atStart.current || document.activeElement?.closest('main')) return
    const heading = document.querySelector<HTMLElement>('main h1')
    heading?.setAttribute('tabindex', '-1')
    heading?.focus({ preventScroll: true })
  }, [seq])
  return null
}

function CurrentPage(props: { route: AppRoute; settingsTab: SettingsTabId; onCloseSettings: () => void }) {
  if (props.route === 'home') return <HomePage />
  if (props.route === 'settings') {
    return <SettingsPage open initialTab={props.settingsTab} onClose={props.onCloseSettings} />
  }
  const Page = PAGES[props.route]
  return Page ? <Page /> : <HomePage />
}

function routeOfShortcut(event: KeyboardEvent): AppRoute | undefined {
  const key = shortcutKey(event)
  if (key === 'k') return 'search'
  if (isTypingTarget(event.target)) return undefined
  if (key === ',') return 'settings'
  return PRIMARY_ROUTES[['1', '2', '3'].indexOf(key)]
}
