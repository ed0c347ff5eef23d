import { ActionIcon } from '@mantine/core'
import { IconCheck, IconCopy } from '@tabler/icons-react'
import { useI18n } from '../texts/i18n.tsx'
import classes from './page.module.css'
import { Tooltip } from './tooltip.tsx'
import { useCopied } from './use-copied.ts'

/** One line to be run elsewhere: a click selects it whole, the button copies it. */
export function CopyLine({ text, label }: { text: string; label?: string }) {
  const { t } = useI18n()
  const { copied, copy } = useCopied()
  const copyLabel = label ?? t('common.copy')
  return (
    <div className={classes.copyLine}>
      <code>{text}</code>
      <Tooltip label={copied ? t('common.copied') : copyLabel} position="top">
        <ActionIcon variant="subtle" color="gray" aria-label={copyLabel} onClick={() => copy(text)}>
          {copied ? <IconCheck size={16} color="var(--vy-status-success)" /> : <IconCopy size={16} />}
        </ActionIcon>
      </Tooltip>
    </div>
  )
}
