import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { desktopApi } from '../desktop-api.ts'
import { useRouteRequest } from '../navigation/navigation.tsx'
import { useSnapshot } from '../observable.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import type { Report } from './answers.ts'
import { MeetingDetailTabs } from './detail/detail-screen.tsx'
import { MeetingErrorDialog } from './error-dialog.tsx'
import { MeetingListView } from './meeting-list-view.tsx'
import { MeetingsModel } from './meetings-model.ts'
import { RecordingView } from './recording-view.tsx'
import { offerRetry } from './retry-notice.ts'
import { PAGE_VIEWPORT } from './virtual-lines.tsx'

export function MeetingModePage() {
  const { t } = useI18n()
  const notify = useNotify()
  const report = useRef<(report: Report) => void>(() => undefined)
  report.current = ({ key, error, severity = 'error', retry }) =>
    notify({ message: t(key, error && { message: errorText(error, t) }), severity, ...(retry && offerRetry(t, retry)) })
  const [model] = useState(() => new MeetingsModel((entry) => report.current(entry)))
  useEffect(() => model.connect(), [model])
  const { view, detail, failure, ...state } = useSnapshot(model)
  const [query, setQuery] = useState('')
  const equipment = useEquipment()

  useRouteRequest('meetings', ({ meetingSessionId, startMeeting }) => {
    if (meetingSessionId) void model.open(meetingSessionId)
    else if (startMeeting) void model.startUnlessActive()
  })

  const page = useRef<HTMLDivElement>(null)
  const openId = detail?.id
  const lastOpen = useRef<string | null>(null)
  if (openId) lastOpen.current = openId
  // biome-ignore lint/correctness/useExhaustiveDependencies: each view starts at its top
  useLayoutEffect(() => {
    page.current?.closest(PAGE_VIEWPORT)?.scrollTo({ top: 0 })
  }, [view, openId])

  const onDeleted = () => {
    model.leaveDetail()
    notify({ message: t('meetings.deleted'), severity: 'success' })
  }

  return (
    <div ref={page}>
      {view === 'list' && (
        <MeetingListView
          query={query}
          onQueryChange={setQuery}
          live={model.live}
          equipment={equipment}
          onStartMeeting={() => void model.start()}
          onImportMeeting={() => void model.importRecording()}
          onCancelImport={() => model.cancelImport()}
          onOpen={(id) => void model.open(id)}
          cameFrom={lastOpen.current}
          {...state}
        />
      )}
      {view === 'recording' && <RecordingView live={model.live} />}
      {view === 'detail' && detail && (
        <MeetingDetailTabs key={detail.id} detail={detail} onBack={() => model.leaveDetail()} onDeleted={onDeleted} />
      )}
      <MeetingErrorDialog
        failure={failure}
        onClose={() => model.closeFailure()}
        onForceRestart={() => void model.start({ force: true })}
      />
    </div>
  )
}

/** What a recording would be made with, as far as it is known. */
function useEquipment(): string {
  const { t } = useI18n()
  const [provider, setProvider] = useState<string | null>(null)
  const [microphone, setMicrophone] = useState<string | null>(null)
  useEffect(() => {
    let isGone = false
    const look = async () => {
      const setting = await desktopApi.config.get({ key: 'sttProvider' })
      if (isGone) return
      if (setting.success && setting.data) setProvider(String(setting.data))
      // On Windows they can take a minute.
      const devices = await desktopApi.audio.getDevices()
      if (isGone || !devices.success) return
      const device = devices.data.find(({ isDefault }) => isDefault) ?? devices.data[0]
      if (device) setMicrophone(device.deviceId === 'default' ? '' : device.label)
    }
    look().catch(() => undefined)
    return () => {
      isGone = true
    }
  }, [])
  const engine = provider === 'local' ? t('meetings.engine.local') : provider?.toUpperCase()
  return [
    microphone !== null && t('meetings.header.mic', { name: microphone || t('meetings.defaultMic') }),
    engine && t('meetings.header.engine', { name: engine }),
  ]
    .filter(Boolean)
    .join(' · ')
}
