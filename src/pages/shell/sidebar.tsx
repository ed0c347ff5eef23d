import { useMediaQuery } from '@mantine/hooks'
import {
  IconBook2,
  IconBooks,
  IconHeadphones,
  IconHistory,
  IconHome,
  IconMessages,
  IconPower,
  IconSettings,
  IconTerminal2,
  IconUsersGroup,
} from '@tabler/icons-react'
import { type ReactNode, useEffect, useState } from 'react'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useAppNavigation } from '../navigation/navigation.tsx'
import { type AppRoute, PRIMARY_ROUTES, TOOL_ROUTES } from '../navigation/routes.ts'
import { useI18n } from '../texts/i18n.tsx'
import { Led } from '../ui/led.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import classes from './shell.module.css'
import { useLiveState, useModelServerStatus } from './use-live-state.ts'

type EntryRoute = Exclude<AppRoute, 'search'>

const ROUTE_META: Record<EntryRoute, { label: TextKey; icon: typeof IconHome }> = {
  home: { label: 'nav.home', icon: IconHome },
  records: { label: 'nav.records', icon: IconHistory },
  meetings: { label: 'nav.meeting', icon: IconUsersGroup },
  conversation: { label: 'nav.aiChat', icon: IconMessages },
  commands: { label: 'nav.commands', icon: IconTerminal2 },
  dictionary: { label: 'nav.dictionary', icon: IconBook2 },
  knowledge: { label: 'nav.knowledge', icon: IconBooks },
  settings: { label: 'nav.settings', icon: IconSettings },
}

interface AppSidebarProps {
  onOpenSupport: () => void
  onOpenOllamaGuide: () => void
}

export function AppSidebar({ onOpenSupport, onOpenOllamaGuide }: AppSidebarProps) {
  const { t } = useI18n()
  const { route, navigate } = useAppNavigation()
  const { captionsActive, meetingRecording, assistantListening } = useLiveState()

  /** Without one, closing the window only puts it aside. */
  const [hasTray, setHasTray] = useState(true)
  useEffect(() => whenAnswered(desktopApi.system.hasTray(), setHasTray), [])

  const entry = (target: EntryRoute, extras: { shortcut?: string; trailing?: ReactNode } = {}) => {
    const { label, icon: Icon } = ROUTE_META[target]
    return (
      <NavButton
        key={target}
        active={route === target}
        icon={<Icon size={18} stroke={1.75} />}
        label={t(label)}
        onClick={() => navigate(target)}
        {...extras}
      />
    )
  }

  return (
    <nav aria-label={t('nav.mainLabel')} className={classes.sidebar}>
      <PhosphorText variant="heading" component="div" className={classes.productName}>
        Vyra Zared
      </PhosphorText>
      {PRIMARY_ROUTES.map((target) =>
        entry(target, {
          shortcut: t('nav.shortcutHint', { n: PRIMARY_ROUTES.indexOf(target) + 1 }),
          trailing: target === 'meetings' && meetingRecording && <Led color="red" pulse size={6} />,
        }),
      )}
      <GroupLabel>{t('nav.tools')}</GroupLabel>
      {TOOL_ROUTES.map((target) => entry(target))}
      <div className={classes.spacer} />
      {(meetingRecording || captionsActive) && (
        <div className={classes.live} data-meeting={meetingRecording || undefined}>
          <Led color={meetingRecording ? 'red' : 'blue'} pulse />
          {t(meetingRecording ? 'shell.live.meeting' : 'shell.live.caption')}
        </div>
      )}
      {assistantListening && (
        // The conversation's own page says it as well.
        <div role={route === 'conversation' ? undefined : 'status'} className={classes.live} data-meeting>
          <Led color="red" pulse />
          <span className={classes.navLabel}>{t('conversation.listening')}</span>
          <LinkButton onClick={() => void desktopApi.zaredConversation.stopSession()}>
            {t('conversation.end')}
          </LinkButton>
        </div>
      )}
      {/* Above the others, which it would else push under the pointer as soon as it is known. */}
      {!hasTray && (
        <NavButton
          active={false}
          icon={<IconPower size={18} stroke={1.75} />}
          label={t('nav.quit')}
          onClick={() => desktopApi.window.quit()}
        />
      )}
      <NavButton
        active={false}
        icon={<IconHeadphones size={18} stroke={1.75} />}
        label={t('nav.support')}
        onClick={onOpenSupport}
      />
      {entry('settings')}
      <StatusLine onOpenGuide={onOpenOllamaGuide} />
    </nav>
  )
}

interface NavButtonProps {
  active: boolean
  icon: ReactNode
  label: string
  trailing?: ReactNode
  shortcut?: string
  onClick: () => void
}

function NavButton({ active, icon, label, trailing, shortcut, onClick }: NavButtonProps) {
  const isNarrow = useMediaQuery('(max-width: 640px)', false, { getInitialValueInEffect: false })
  const button = (
    <button type="button" className={classes.navButton} aria-current={active ? 'page' : undefined} onClick={onClick}>
      <span aria-hidden="true" className={classes.navIcon}>
        {icon}
      </span>
      <span className={classes.navLabel}>{label}</span>
      {trailing}
    </button>
  )
  if (!shortcut && !isNarrow) return button
  return (
    <Tooltip label={isNarrow ? label : shortcut} position="right" openDelay={600} disabled={active && !isNarrow}>
      {button}
    </Tooltip>
  )
}

function GroupLabel({ children }: { children: ReactNode }) {
  return (
    <PhosphorText variant="label" component="div" className={classes.groupLabel}>
      {children}
    </PhosphorText>
  )
}

function StatusLine({ onOpenGuide }: { onOpenGuide: () => void }) {
  const { t } = useI18n()
  const connection = useModelServerStatus()
  // While it works, the server counts as "connecting".
  const isOff = connection === 'disconnected'
  return (
    <div role="status" className={classes.statusLine}>
      <Led color={connection === null ? 'off' : isOff ? 'orange' : 'green'} size={7} />
      {t(`shell.localAi.${connection === null ? 'checking' : isOff ? 'offline' : 'connected'}`)}
      {isOff && <LinkButton onClick={onOpenGuide}>{t('shell.localAi.setup')}</LinkButton>}
    </div>
  )
}
