import { IconAlertTriangle } from '@tabler/icons-react'
import { errorText } from '../../../shared/errors/explain-error.ts'
import type { RecordingGaps, Stretch } from '../../../shared/meetings/recording-gaps.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { useNotify } from '../../ui/notices.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { useExclusive } from '../../ui/use-exclusive.ts'
import { formatElapsed } from '../labels.ts'
import classes from './detail.module.css'

/** What a recording lacks, and how the rest of its words get written down. */
export function MissingParts({ gaps }: { gaps: RecordingGaps }) {
  const { t } = useI18n()
  const notify = useNotify()
  const { exclusively, isBusy } = useExclusive()
  const write = () =>
    void exclusively(async () => {
      const answer = await answerOf(desktopApi.meetingMode.writeMissingWords())
      if (answer.success) return
      notify({ message: t('meetings.gaps.writeFailed', { message: errorText(answer.error, t) }), severity: 'error' })
    })
  return (
    <div role="status" className={classes.gaps}>
      <IconAlertTriangle size={18} aria-hidden="true" />
      <ul>
        {gaps.isCutOff && <li>{t('meetings.gaps.cutOff')}</li>}
        {(['words', 'disk', 'microphone'] as const).map(
          (kind) => gaps[kind] && <li key={kind}>{t(`meetings.gaps.${kind}`, { times: timesOf(gaps[kind]) })}</li>,
        )}
      </ul>
      {gaps.words && (
        <PhysicalButton size="sm" busy={isBusy} onClick={write}>
          {t('meetings.gaps.write')}
        </PhysicalButton>
      )}
    </div>
  )
}

function timesOf(stretches: readonly Stretch[]): string {
  const end = (milliseconds: number) => formatElapsed(1000 * Math.ceil(milliseconds / 1000))
  return stretches.map(([from, to]) => `${formatElapsed(from)}–${end(to)}`).join(', ')
}
