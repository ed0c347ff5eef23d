import { Select } from '@mantine/core'
import { IconCheck, IconCloud, IconDeviceLaptop, IconWorld } from '@tabler/icons-react'
import { isValidLocale, LOCALE_META } from '../../shared/texts/lookup.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { Footer } from './footer.tsx'
import classes from './onboarding.module.css'

interface ModeChoiceProps {
  onLocal: () => void
  onOnline: () => void
  onSkip: () => void
  hasOnlineServer: boolean
}

export function ModeChoice({ onLocal, onOnline, onSkip, hasOnlineServer }: ModeChoiceProps) {
  const { t, locale, setLocale } = useI18n()
  return (
    <>
      <div className={classes.intro}>
        <p>{t('onboarding.mode.intro')}</p>
        {/* Whoever can't read the guide can't find the settings either. */}
        <Select
          size="xs"
          w={156}
          leftSection={<IconWorld size={16} aria-hidden="true" />}
          aria-label={t('settings.language')}
          data={LOCALE_META.map(({ code, nativeName }) => ({ value: code, label: nativeName }))}
          value={locale}
          allowDeselect={false}
          withCheckIcon={false}
          onChange={(code) => isValidLocale(code) && setLocale(code)}
        />
      </div>
      <div className={classes.modes}>
        <ModeCard mode="local" onSelect={onLocal} />
        <ModeCard mode="online" onSelect={onOnline} isOffered={hasOnlineServer} />
      </div>
      <Footer onSkip={onSkip} />
    </>
  )
}

interface ModeCardProps {
  mode: 'local' | 'online'
  onSelect: () => void
  isOffered?: boolean
}

function ModeCard({ mode, onSelect, isOffered = true }: ModeCardProps) {
  const { t } = useI18n()
  const isLocal = mode === 'local'
  const Icon = isLocal ? IconDeviceLaptop : IconCloud
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same for the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div className={classes.mode} onClick={isOffered ? onSelect : undefined} data-unavailable={!isOffered || undefined}>
      <div className={classes.modeHead}>
        <Icon size={20} aria-hidden="true" />
        <h3>{t(`onboarding.mode.${mode}.title`)}</h3>
        {isLocal && <TactileBadge tone="accent">{t('onboarding.mode.local.badge')}</TactileBadge>}
      </div>
      <p>{t(`onboarding.mode.${mode}.desc`)}</p>
      <ul>
        {([1, 2, 3] as const).map((point) => (
          <li key={point}>
            <IconCheck size={14} aria-hidden="true" />
            {t(`onboarding.mode.${mode}.point${point}`)}
          </li>
        ))}
      </ul>
      {!isOffered && <p>{t('onboarding.auth.noServer')}</p>}
      <PhysicalButton
        disabled={!isOffered}
        tone={isLocal ? 'accent' : 'glass'}
        data-autofocus={isLocal || undefined}
        autoFocus={isLocal}
        onClick={(event) => {
          event.stopPropagation()
          onSelect()
        }}
      >
        {t(`onboarding.mode.${mode}.action`)}
      </PhysicalButton>
    </div>
  )
}
