import { Textarea } from '@mantine/core'
import { IconCircleCheck } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { DictationHint } from '../keys/dictation-hint.tsx'
import { PlaceText, placeNamed } from '../navigation/place-text.tsx'
import { openSettings } from '../navigation/window-events.ts'
import { SpeechModelDownload } from '../settings/speech-model-download.tsx'
import { useSpeechEngine } from '../settings/use-speech-engine.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './onboarding.module.css'

/** The last step: which key it is, and a place to try it at once. */
export function FirstDictation({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const leaveTo = (tab: 'stt' | 'general') => () => {
    onClose()
    openSettings(tab)
  }
  return (
    <div className={classes.done}>
      <h3>
        <IconCircleCheck size={22} aria-hidden="true" />
        {t('onboarding.done.title')}
      </h3>
      <DictationHint onSetShortcut={leaveTo('general')} />
      <MissingSpeechModel />
      <Textarea
        data-autofocus
        autoFocus
        autosize
        minRows={3}
        maxRows={6}
        aria-label={t('onboarding.done.try')}
        placeholder={t('onboarding.done.try')}
      />
      <p>
        <PlaceText
          text={t('onboarding.done.desc')}
          places={[{ pattern: placeNamed(t('nav.settings'), 'Settings'), open: leaveTo('stt') }]}
        />
      </p>
      <div className={classes.footer}>
        <span className={classes.spacer} />
        <PhysicalButton tone="accent" onClick={onClose}>
          {t('onboarding.done.start')}
        </PhysicalButton>
      </div>
    </div>
  )
}

function MissingSpeechModel() {
  const { t } = useI18n()
  const engine = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  const [isLocal, setIsLocal] = useState(false)
  useEffect(() => {
    whenAnswered(desktopApi.stt.getActiveModel(), setChosen)
    whenAnswered(desktopApi.stt.getActiveProvider(), (provider) => setIsLocal(provider === 'local'))
  }, [])
  const model = engine.models.find(({ id }) => id === chosen)
  if (!isLocal || !model || model.downloaded) return null
  return (
    <div className={classes.box}>
      {t('zared.error.modelMissing')}
      <SpeechModelDownload model={model} engine={engine} />
    </div>
  )
}
