import { Textarea } from '@mantine/core'
import { IconCircleCheck } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import { presentError } from '../../shared/errors/error-presentation.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { DictationHint } from '../keys/dictation-hint.tsx'
import { openSettings } from '../navigation/window-events.ts'
import { SpeechModelDownload } from '../settings/speech-model-download.tsx'
import { useBetterSpeechModel } from '../settings/use-better-speech-model.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './onboarding.module.css'

/** The last step: which key it is, and a place to try it at once. */
export function FirstDictation({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const { engine, better } = useBetterSpeechModel()
  return (
    <div className={classes.done}>
      <h3>
        <IconCircleCheck size={22} aria-hidden="true" />
        {t('onboarding.done.title')}
      </h3>
      <MissingMicrophone />
      <DictationHint onSetShortcut={() => openSettings('general')} />
      <Textarea
        data-autofocus
        autoFocus
        autosize
        minRows={3}
        maxRows={6}
        aria-label={t('onboarding.done.try')}
        placeholder={t('onboarding.done.try')}
      />
      {better && (
        <div className={classes.box}>
          <SpeechModelDownload model={better} engine={engine} hears />
        </div>
      )}
      <p>{t('onboarding.done.desc')}</p>
      <div className={classes.footer}>
        <span className={classes.spacer} />
        <PhysicalButton tone="accent" onClick={onClose}>
          {t('onboarding.done.start')}
        </PhysicalButton>
      </div>
    </div>
  )
}

/** Says where to look when there is no microphone, or when the first try has missed it. */
function MissingMicrophone() {
  const { t } = useI18n()
  const [isMissing, setIsMissing] = useState(false)
  useEffect(() => {
    whenAnswered(desktopApi.audio.getDevices(), (devices) => setIsMissing(devices.length === 0))
    return desktopApi.zared.onError(({ errorCode, severity }) => {
      setIsMissing(presentError({ context: 'zared', code: errorCode, severity }).category === 'audio')
    })
  }, [])
  if (!isMissing) return null
  return (
    <p role="alert" className={classes.failure}>
      {t('zared.error.micOpen')}
    </p>
  )
}
