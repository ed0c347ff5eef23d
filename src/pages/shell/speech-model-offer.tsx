import { useEffect, useRef, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useSpeechEngine } from '../settings/use-speech-engine.ts'
import { useI18n } from '../texts/i18n.tsx'
import { InNoticeStack, NoticeBar, useNotify } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'

async function isModelMissing(): Promise<boolean> {
  const { getActiveProvider, getActiveModel, getModels, hearsWithoutModel } = desktopApi.stt
  const [provider, chosen, models] = await Promise.all([getActiveProvider(), getActiveModel(), getModels()])
  if (!provider.success || !chosen.success || !models.success || provider.data !== 'local') return false
  if (models.data.find(({ id }) => id === chosen.data)?.downloaded !== false) return false
  const hears = await hearsWithoutModel()
  return !hears.success || !hears.data
}

const MISSING = 'zared.error.modelMissing'

/** Offers the speech model after the first-run guide, or once a dictation has missed it, and shows its download. */
export function SpeechModelOffer({ isGuideOpen, isHome }: { isGuideOpen: boolean; isHome: boolean }) {
  const [reason, setReason] = useState<TextKey | null>(null)
  const wasGuideOpen = useRef(false)
  useEffect(() => {
    // Whoever leaves the guide early hasn't seen its own offer.
    if (wasGuideOpen.current && !isGuideOpen) {
      isModelMissing().then(
        (isMissing) => isMissing && setReason(MISSING),
        () => {},
      )
    }
    wasGuideOpen.current = isGuideOpen
  }, [isGuideOpen])
  useEffect(
    () =>
      desktopApi.zared.onError(({ errorCode, reason }) => {
        if (Number(errorCode) === ErrorCode.STTModelNotFound) setReason(reason?.key ?? MISSING)
      }),
    [],
  )
  if (!reason || isGuideOpen) return null
  return <Offer reason={reason} isSaidByPage={isHome && reason === MISSING} onClose={() => setReason(null)} />
}

interface OfferProps {
  reason: TextKey
  isSaidByPage: boolean
  onClose: () => void
}

function Offer({ reason, isSaidByPage, onClose }: OfferProps) {
  const { t } = useI18n()
  const notify = useNotify()
  const { models, components, isMissing, download, downloadError, downloadModel } = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  useEffect(() => whenAnswered(desktopApi.stt.getActiveModel(), setChosen), [])

  const model = models.find(({ id }) => id === chosen)
  const isThere = model?.downloaded === true
  useEffect(() => {
    if (!isThere) return
    notify({ severity: 'success', message: t('zared.modelReady') })
    onClose()
  }, [isThere, notify, onClose, t])

  if (isSaidByPage) return null
  if (isMissing) {
    return (
      <InNoticeStack>
        <NoticeBar severity="error" onClose={onClose}>
          {t('zared.error.engineMissing')}
        </NoticeBar>
      </InNoticeStack>
    )
  }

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
          <PhysicalButton size="sm" disabled={!model || components.length === 0} onClick={() => downloadModel(chosen)}>
            {t(failure ? 'common.retry' : 'settings.stt.downloadModel')}
          </PhysicalButton>
        )}
      </NoticeBar>
    </InNoticeStack>
  )
}
