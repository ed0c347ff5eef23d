import { Menu, Progress } from '@mantine/core'
import { IconDots, IconPencil, IconTrash } from '@tabler/icons-react'
import { useId } from 'react'
import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { MeetingFacts, MeetingStatusBadge } from './meeting-facts.tsx'
import classes from './meetings.module.css'

interface MeetingRowProps {
  item: MeetingSessionListItem
  /** While this meeting is being saved. */
  savedPercent: number | null
  onOpen: (id: string) => void
  onRename: (item: MeetingSessionListItem) => void
  onDelete: (item: MeetingSessionListItem) => void
}

export function MeetingRow({ item, savedPercent, onOpen, onRename, onDelete }: MeetingRowProps) {
  const { t } = useI18n()
  const { id, title, status, gaps } = item
  const titleId = useId()
  const isLive = status === 'recording' || status === 'processing'
  return (
    <li className={classes.row}>
      <button type="button" className={classes.rowMain} onClick={() => onOpen(id)}>
        <span id={titleId} className={classes.rowTitle}>
          {title || t('meeting.untitled')}
        </span>
        <MeetingFacts {...item} />
        {status === 'processing' && savedPercent !== null && (
          <Progress value={savedPercent} size={3} mt={6} aria-label={t('meetings.status.processing')} />
        )}
      </button>
      <MeetingStatusBadge status={status} />
      {gaps && status === 'completed' && <TactileBadge tone="warning">{t('meetings.status.incomplete')}</TactileBadge>}
      <Menu position="bottom-end">
        <Menu.Target>
          <PhysicalButton size="sm" tone="ghost" aria-label={t('meetings.more')} aria-describedby={titleId}>
            <IconDots size={16} />
          </PhysicalButton>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item leftSection={<IconPencil size={15} />} onClick={() => onRename(item)}>
            {t('meetings.rename')}
          </Menu.Item>
          <Menu.Item
            color="var(--vy-status-danger)"
            leftSection={<IconTrash size={15} />}
            disabled={isLive}
            onClick={() => onDelete(item)}
          >
            {t('common.delete')}
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
    </li>
  )
}
