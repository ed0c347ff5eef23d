import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { desktopApi } from '../desktop-api.ts'
import { useAppNavigation, useRouteRequest } from '../navigation/navigation.tsx'
import { useSnapshot } from '../observable.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import { PAGE_VIEWPORT } from '../ui/virtual-lines.tsx'
import type { Report } from './answers.ts'
import { MeetingDetailTabs } from './detail/detail-screen.tsx'
import { MeetingErrorDialog } from './error-dialog.tsx'
import { MeetingListView } from './meeting-list-view.tsx'
import { MeetingsModel } from './meetings-model.ts'
import { RecordingView } from './recording-view.tsx'

export function MeetingModePage() {
  const { t } = useI18n()
  const notify = useNotify()
  const { navigate } = useAppNavigation()
  const report = useRef<(report: Report) => void>(() => undefined)
  report.current = ({ key, values, error, severity = 'error', meetingId }) => {
    notify({
      message: t(key, error ? { message: errorText(error, t) } : values),
      severity,
      ...(meetingId && {
        action: {
          label: t('actions.confirm.open'),
          onClick: () => navigate('meetings', { meetingSessionId: meetingId }),
        },
      }),
    })
  }
  const [model] = useState(() => new MeetingsModel((entry) => report.current(entry)))
  useEffect(() => model.connect(), [model])
  const { view, detail, failure, ...state } = useSnapshot(model)
  const [query, setQuery] = useState('')
  const equipment = useEquipment()

  const [found, setFound] = useState<{ sessionId: string; timestampMs?: number }>()
  useRouteRequest('meetings', ({ meetingSessionId, meetingTimestampMs, startMeeting }) => {
    if (meetingSessionId) {
      setFound({ sessionId: meetingSessionId, timestampMs: meetingTimestampMs })
      void model.handleViewDetail(meetingSessionId)
    } else if (startMeeting) void model.startUnlessActive()
    else model.leaveDetail()
  })

  const page = useRef<HTMLDivElement>(null)
  const openId = detail?.id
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
          onStartMeeting={() => void model.handleStartRecording()}
          onImportMeeting={() => void model.handleImportRecording()}
          onCancelImport={() => model.handleCancelImport()}
          onOpen={(id) => {
            setFound(undefined)
            void model.handleViewDetail(id)
          }}
          {...state}
        />
      )}
      {view === 'recording' && <RecordingView live={model.live} />}
      {view === 'detail' && detail && (
        <MeetingDetailTabs
          key={detail.id}
          detail={detail}
          foundMs={found?.sessionId === detail.id ? found.timestampMs : undefined}
          onBack={() => model.leaveDetail()}
          onDeleted={onDeleted}
        />
      )}
      <MeetingErrorDialog
        failure={failure}
        onClose={() => model.closeFailure()}
        onForceRestart={() => void model.handleStartRecording({ force: true })}
      />
    </div>
  )
}

/** What a recording is made with: the chosen microphone, and always the local recogniser. */
function useEquipment(): string {
  const { t } = useI18n()
  const [microphone, setMicrophone] = useState<string | null>(null)
  useEffect(() => {
    let isGone = false
    const look = async () => {
      const { audio } = desktopApi
      const chosen = await audio.getSelectedDevice()
      if (!chosen.success) return
      const isDefault = !chosen.data || chosen.data === 'default'
      // On Windows it can take a minute to list them.
      const devices = isDefault ? null : await audio.getDevices()
      const device = devices?.success && devices.data.find(({ deviceId }) => deviceId === chosen.data)
      if (isGone) return
      if (isDefault) setMicrophone('')
      else if (device) setMicrophone(device.label)
    }
    look().catch(() => undefined)
    return () => {
      isGone = true
    }
  }, [])
  return [
    microphone && t('meetings.header.mic', { name: microphone }),
    microphone === '' && t('meetings.defaultMic'),
    t('meetings.header.engine', { name: t('meetings.engine.local') }),
  ]
    .filter(Boolean)
    .join(' · ')
}
