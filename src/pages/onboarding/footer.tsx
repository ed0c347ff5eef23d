import type { ReactNode } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import classes from './onboarding.module.css'

interface FooterProps {
  onBack?: () => void
  onSkip: () => void
  /** The step's main button. */
  children?: ReactNode
}

export function Footer({ onBack, onSkip, children }: FooterProps) {
  const { t } = useI18n()
  return (
    <div className={classes.footer}>
      {onBack && <PhysicalButton onClick={onBack}>{t('common.back')}</PhysicalButton>}
      <Tooltip label={t('onboarding.wizard.skipHint')} position="top" multiline w={300}>
        <PhysicalButton tone="ghost" onClick={onSkip}>
          {t('onboarding.wizard.skip')}
        </PhysicalButton>
      </Tooltip>
      <span className={classes.spacer} />
      {children}
    </div>
  )
}
