import { Menu } from '@mantine/core'
import { IconChevronDown, IconDownload } from '@tabler/icons-react'
import { Fragment } from 'react'
import { MEETING_DOCUMENT_FORMATS, type MeetingDocumentFormat } from '../../../shared/meetings/documents.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import classes from './detail.module.css'

export interface ExportMenuGroup {
  key: string
  /** Empty for a group without a heading. */
  label: string
  hint?: string
  entries: readonly { key: string; label: string; disabled?: boolean; run: () => void }[]
}

type ExportMenuProps =
  | { groups: readonly ExportMenuGroup[]; onExport?: never }
  | { onExport: (format: MeetingDocumentFormat) => void; groups?: never }

export function ExportMenu({ groups, onExport }: ExportMenuProps) {
  const { t } = useI18n()
  const shown: readonly ExportMenuGroup[] = groups ?? [
    {
      key: 'single',
      label: '',
      entries: MEETING_DOCUMENT_FORMATS.map((format) => ({
        key: format,
        label: t(`meetings.format.${format}`),
        run: () => onExport(format),
      })),
    },
  ]
  return (
    <Menu position="bottom-start" width={240}>
      <Menu.Target>
        <PhysicalButton size="sm" leftSection={<IconDownload size={15} />} trailingIcon={<IconChevronDown />}>
          {t('meetings.export.label')}
        </PhysicalButton>
      </Menu.Target>
      <Menu.Dropdown>
        {shown.map(({ key, label, hint, entries }) => (
          <Fragment key={key}>
            {label && (
              <Menu.Label>
                {label}
                {hint && <div className={classes.menuHint}>{hint}</div>}
              </Menu.Label>
            )}
            {entries.map((entry) => (
              <Menu.Item key={entry.key} disabled={entry.disabled ?? false} onClick={entry.run}>
                {entry.label}
              </Menu.Item>
            ))}
          </Fragment>
        ))}
      </Menu.Dropdown>
    </Menu>
  )
}
