import { useEffect, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useSpeechEngine } from '../settings/use-speech-engine.ts'
import { useI18n } from '../texts/i18n.tsx'
import { InNoticeStack, NoticeBar, useNotify } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'

type Reason = 'zared.error.modelMissing' | 'zared.warning.englishOnly'

/** Offers the speech model as soon as a dictation has missed it, and shows its download; later where it has to wait. */
export function SpeechModelOffer({ waits }: { waits: boolean }) {
  const [reason, setReason] = useState<Reason | null>(null)
  useEffect(
    () =>
      desktopApi.zared.onError(({ errorCode, severity }) => {
        if (Number(errorCode) !== ErrorCode.STTModelNotFound) return
        setReason(severity === 'warning' ? 'zared.warning.englishOnly' : 'zared.error.modelMissing')
      }),
    [],
  )
  return reason && !waits && <Offer reason={reason} onClose={() => setReason(null)} />
}

function Offer({ reason, onClose }: { reason: Reason; onClose: () => void }) {
  const { t } = useI18n()
  const notify = useNotify()
  const { models, download, downloadError, downloadModel } = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  useEffect(() => whenAnswered(desktopApi.stt.getActiveModel(), setChosen), [])

  const model = models.find(({ id }) => id === chosen)
  const isThere = model?.downloaded === true
  useEffect(() => {
    if (!isThere) return
    notify({ severity: 'success', message: t('zared.modelReady') })
    onClose()
  }, [isThere, notify, onClose, t])

  const isRunning = download?.id === chosen
  const failure = !isRunning && downloadError?.modelId === chosen ? downloadError.message : null
  return (
    <InNoticeStack>
      <NoticeBar severity={failure ? 'error' : isRunning ? 'info' : 'warning'} onClose={onClose}>
        {isRunning ? t('settings.stt.downloading', { percent: download.percent }) : (failure ?? t(reason))}
        {isRunning ? (
          <PhysicalButton size="sm" tone="ghost" onClick={() => void desktopApi.stt.cancelDownload()}>
            {t('common.cancel')}
          </PhysicalButton>
        ) : (
          <PhysicalButton size="sm" disabled={!model} onClick={() => downloadModel(chosen)}>
            {t(failure ? 'common.retry' : 'settings.stt.downloadModel')}
          </PhysicalButton>
        )}
      </NoticeBar>
    </InNoticeStack>
  )
}
