import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useKeyBindingMap } from '../keys/use-key-binding-map.ts'
import { useModelServer } from '../language/use-model-server.ts'
import { useRouteRequest } from '../navigation/navigation.tsx'
import { SETTINGS_TAB_LABELS, SETTINGS_TAB_ORDER, type SettingsTabId } from '../navigation/routes.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { walkTabs } from '../ui/tab-keys.ts'
import { AboutSettingsTab } from './about-tab.tsx'
import { AudioSettingsTab } from './audio-tab.tsx'
import { CloudSyncSection } from './cloud-tab.tsx'
import { GeneralSettingsTab } from './general-tab.tsx'
import { InputConsentPanel } from './input-tab.tsx'
import { LlmSettingsTab } from './llm-tab.tsx'
import classes from './settings.module.css'
import { STTTab } from './stt-tab.tsx'
import { useMicrophoneTest, useSettingsData } from './use-settings-data.ts'

interface SettingsModalProps {
  open: boolean
  initialTab?: SettingsTabId
  onClose: () => void
}

/** The settings: each change is written at once, so there is nothing to save. */
export function SettingsModal({ open, initialTab = 'general', onClose }: SettingsModalProps) {
  const { t, setLocale } = useI18n()
  const [tab, setTab] = useState(initialTab)
  // Also for the tab that was asked for last: the user may have left it since.
  useRouteRequest('settings', ({ settingsTab }) => settingsTab && setTab(settingsTab))
  const settings = useSettingsData()
  const microphone = useMicrophoneTest(settings.selectedDeviceId)
  const server = useModelServer()
  const bindings = useKeyBindingMap()
  const headingId = useId()
  const page = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tab starts at its top
  useEffect(() => {
    page.current?.scrollIntoView()
  }, [tab])
  if (!open) return null
  const heading = (
    <PhosphorText variant="title" component="h1" id={headingId}>
      {t('settings.title')}
    </PhosphorText>
  )
  if (settings.isLoading) {
    return (
      <div className={classes.page}>
        <div className={classes.side}>{heading}</div>
      </div>
    )
  }

  const { config, updateConfig } = settings
  /** The window asks for the first-run guide when it loads. */
  const restartOnboarding = async () => {
    await desktopApi.config.set({ key: 'onboardingCompleted', value: false }).catch(() => undefined)
    onClose()
    window.location.reload()
  }
  const bodies: Record<SettingsTabId, () => ReactNode> = {
    general: () => (
      <GeneralSettingsTab
        config={config}
        bindings={bindings ?? null}
        hasTray={settings.hasTray}
        canReadScreen={settings.canReadScreen}
        keybindingEnabled={settings.keybindingEnabled}
        onToggleKeybinding={settings.toggleKeybinding}
        onLanguageChange={(language) => {
          setLocale(language)
          settings.adopt({ language })
        }}
        onUpdateConfig={updateConfig}
      />
    ),
    audio: () => (
      <AudioSettingsTab
        config={config}
        devices={settings.audioDevices}
        selectedDeviceId={settings.selectedDeviceId}
        onSelectDevice={settings.selectDevice}
        microphone={microphone}
        onUpdateConfig={updateConfig}
      />
    ),
    stt: () => <STTTab config={config} updateConfig={updateConfig} />,
    llm: () => <LlmSettingsTab config={config} server={server} onUpdateConfig={updateConfig} />,
    input: () => <InputConsentPanel />,
    cloud: () => <CloudSyncSection />,
    about: () => (
      <AboutSettingsTab appVersion={settings.appVersion} onRestartOnboarding={() => void restartOnboarding()} />
    ),
  }

  return (
    <div ref={page} className={classes.page}>
      <div className={classes.side}>
        {heading}
        <div
          role="tablist"
          aria-labelledby={headingId}
          aria-orientation="vertical"
          className={classes.tabs}
          onKeyDown={walkTabs}
        >
          {SETTINGS_TAB_ORDER.map((id) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={id === tab}
              tabIndex={id === tab ? 0 : -1}
              className={classes.tab}
              onClick={() => setTab(id)}
            >
              {t(SETTINGS_TAB_LABELS[id])}
            </button>
          ))}
        </div>
      </div>
      <div role="tabpanel" aria-label={t(SETTINGS_TAB_LABELS[tab])}>
        <PhosphorText variant="title" component="h2">
          {t(SETTINGS_TAB_LABELS[tab])}
        </PhosphorText>
        <div key={tab}>{bodies[tab]()}</div>
      </div>
    </div>
  )
}
