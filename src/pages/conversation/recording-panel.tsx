import { IconPlayerStopFilled } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import { formatDurationClockFromMs } from '../../shared/time/duration-clock.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { GradientWave } from '../ui/gradient-wave.tsx'
import { Led } from '../ui/led.tsx'
import classes from './conversation.module.css'

/** Shown anew for each turn, so that its clock starts at zero. */
export function ZaredRecordingPanel() {
  const { t } = useI18n()
  const [startedAt] = useState(Date.now)
  const [now, setNow] = useState(startedAt)
  const [level, setLevel] = useState(0)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 500)
    return () => clearInterval(timer)
  }, [])
  useEffect(() => desktopApi.zaredConversation.onAudioLevel((reading) => setLevel(reading.level)), [])

  // Many systems have no font for the sign in the text.
  const [before, after] = t('conversation.recording.hint').split('⏹')
  return (
    <div className={classes.recording}>
      <div className={classes.recordingHead}>
        <span className={classes.recordingState}>
          <Led color="red" pulse />
          {t('conversation.state.recording')}
        </span>
        <span className={classes.clock}>{formatDurationClockFromMs(now - startedAt)}</span>
      </div>
      <GradientWave audioLevel={level} barWidth={3} barGap={3} height={48} />
      <p className={classes.hint}>
        {before}
        {after !== undefined && <IconPlayerStopFilled size={13} className={classes.stopSign} />}
        {after}
      </p>
    </div>
  )
}
