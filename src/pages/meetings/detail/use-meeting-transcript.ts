import { useCallback, useMemo, useState } from 'react'
import type { Failure } from '../../../shared/errors.ts'
import type { MeetingSessionDetail } from '../../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useSnapshot } from '../../observable.ts'
import { useLastingWork } from '../../ui/use-lasting-work.ts'
import { outcomeOf } from '../answers.ts'
import type { LineAsSeen } from '../editable-segment.tsx'
import { MeetingTranscriptModel, type SaveTranscript } from './transcript-model.ts'
import {
  isTranscriptEdited,
  isTranscriptViewEditable,
  parseTranscriptSegments,
  selectTranscript,
  type TranscriptView,
} from './transcript-segments.ts'

interface TranscriptNotices {
  onFailed: (error: Failure) => void
  onPolished: () => void
  onPolishFailed: (error: Failure) => void
  onDiarizeFailed: (error: Failure) => void
}

function saveViaUpdateTranscript(
  updateTranscript: typeof desktopApi.meetingMode.updateTranscript,
  sessionId: string,
): SaveTranscript {
  return (editedTranscript) => outcomeOf(updateTranscript({ sessionId, editedTranscript }))
}

export function useMeetingTranscript(
  detail: MeetingSessionDetail,
  { onFailed, onPolished, onPolishFailed, onDiarizeFailed }: TranscriptNotices,
) {
  const { id: sessionId } = detail
  const [model] = useState(
    () =>
      new MeetingTranscriptModel(
        detail.rawTranscript,
        detail.editedTranscript,
        saveViaUpdateTranscript(desktopApi.meetingMode.updateTranscript, sessionId),
      ),
  )
  const { raw, edited, view } = useSnapshot(model)
  const segments = useMemo(() => parseTranscriptSegments(raw, edited, view), [raw, edited, view])
  const polishing = useLastingWork(`polish ${sessionId}`)
  const diarizing = useLastingWork(`diarize ${sessionId}`)

  const editSegment = useCallback(
    async (segmentId: string, text: string, before: LineAsSeen): Promise<void> => {
      const result = await model.editSegment(segmentId, text, before)
      if (result.status === 'failed') onFailed(result.error)
    },
    [model, onFailed],
  )

  /** What the user asked for, also to who was looking at the original. */
  const show = (raw: string | null, edited: string | null) => {
    model.replaceTranscript(raw, edited)
    model.setView('edited')
  }

  const polish = () =>
    polishing.exclusively(async () => {
      const answer = await answerOf(desktopApi.meetingMode.polishTranscript({ sessionId }))
      if (!answer.success) {
        onPolishFailed(answer.error)
        return
      }
      show(model.getState().raw, answer.data)
      onPolished()
    })

  /** Hands on the meeting as it is after its speakers were told apart. */
  const diarize = (onDone: (detail: MeetingSessionDetail) => void) =>
    diarizing.exclusively(async () => {
      const answer = await answerOf(desktopApi.meetingMode.diarize({ sessionId }))
      if (!answer.success) {
        onDiarizeFailed(answer.error)
        return
      }
      const fresh = await answerOf(desktopApi.meetingMode.getSession({ sessionId }))
      if (!fresh.success) return
      show(fresh.data.rawTranscript, fresh.data.editedTranscript)
      onDone(fresh.data)
    })

  return {
    view,
    isEdited: isTranscriptEdited(raw, edited),
    setView: (next: TranscriptView) => model.setView(next),
    segments,
    selectedText: selectTranscript(view, raw, edited) ?? '',
    editable: isTranscriptViewEditable(view),
    editSegment,
    polish,
    polishing: polishing.isBusy,
    diarize,
    diarizing: diarizing.isBusy,
    adopt(fresh: MeetingSessionDetail) {
      if (!model.isSaving) model.replaceTranscript(fresh.rawTranscript, fresh.editedTranscript)
    },
  }
}
