import { IconCopy, IconTrash } from '@tabler/icons-react'
import { withShownSpeakers } from '../../../shared/meetings/transcript-lines.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import classes from './detail.module.css'
import { ExportMenu } from './export-menu.tsx'
import type { useMeetingExports } from './use-meeting-exports.ts'

interface DetailToolbarProps {
  exports: ReturnType<typeof useMeetingExports>
  summary: string
  transcript: string
  onDelete: () => void
}

/** What can be done with a meeting as a whole. */
export function DetailToolbar({ exports, summary, transcript, onDelete }: DetailToolbarProps) {
  const { t } = useI18n()
  return (
    <div role="toolbar" aria-label={t('meetings.export.label')} className={classes.toolbar}>
      <PhysicalButton
        size="sm"
        leftSection={<IconCopy size={15} />}
        disabled={!summary}
        onClick={() => exports.copy(summary, 'meetings.detail.summaryCopied')}
      >
        {t('meetings.detail.copySummary')}
      </PhysicalButton>
      <PhysicalButton
        size="sm"
        leftSection={<IconCopy size={15} />}
        disabled={!transcript.trim()}
        onClick={() => exports.copy(withShownSpeakers(transcript, t), 'meetings.detail.transcriptCopied')}
      >
        {t('meetings.detail.copyTranscript')}
      </PhysicalButton>
      <ExportMenu groups={exports.groups} />
      <PhysicalButton
        size="sm"
        tone="danger"
        className={classes.barEnd}
        leftSection={<IconTrash size={15} />}
        onClick={onDelete}
      >
        {t('common.delete')}
      </PhysicalButton>
    </div>
  )
}
