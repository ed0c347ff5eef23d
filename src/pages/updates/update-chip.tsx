import { IconCircleArrowDown, IconRefresh } from '@tabler/icons-react'
import { openSettings } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import classes from './update-chip.module.css'
import { updateChipMessage, useAppUpdateStatus } from './update-status.ts'

export function UpdateChip() {
  const { t } = useI18n()
  const { status } = useAppUpdateStatus()
  const message = updateChipMessage(status)
  if (!message) return null
  const label = t(message.key, message.params)
  const tooltip = t('update.chip.tooltip')
  const Icon = status?.phase === 'downloaded' ? IconRefresh : IconCircleArrowDown
  return (
    <Tooltip label={tooltip}>
      <button
        type="button"
        className={classes.chip}
        data-tone={message.tone}
        aria-label={`${label} — ${tooltip}`}
        onClick={() => openSettings('about')}
      >
        <Icon size={13} aria-hidden="true" />
        {label}
      </button>
    </Tooltip>
  )
}
