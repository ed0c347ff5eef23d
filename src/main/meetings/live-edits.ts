import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { MeetingLiveSession } from '../../shared/meetings/meetings.ts'
import { getLogger } from '../system/logger.ts'
import { LiveSegmentEditor, type LiveSegmentEditResult } from './live-segment-editor.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { updateTranscript } from './meeting-records.ts'

const log = getLogger('meeting-mode-handlers')

const EDIT_SEGMENT_FAILURES: Record<Exclude<LiveSegmentEditResult, 'ok'>, { code: number; message: string }> = {
  'not-live': { code: ErrorCode.MeetingNotRecording, message: '진행 중인 회의 세션이 아닙니다' },
  'unknown-segment': { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '수정할 발화를 찾을 수 없습니다' },
  empty: { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '빈 내용으로는 수정할 수 없습니다' },
}

let editor: LiveSegmentEditor | undefined

export function attachLiveSegmentEditor(meetings = getMeetingModeService()): LiveSegmentEditor {
  editor?.dispose()
  const subscribe =
    <Event>(...names: ('segment' | 'segment-updated' | 'session-completed' | 'session-rescued')[]) =>
    (listener: (event: Event) => void) => {
      for (const name of names) meetings.on(name, listener as never)
      return () => {
        for (const name of names) meetings.off(name, listener as never)
      }
    }
  editor = new LiveSegmentEditor(
    {
      getStateInfo: () => meetings.getStateInfo(),
      onSegment: subscribe('segment'),
      onSegmentUpdated: subscribe('segment-updated'),
      onSaved: subscribe('session-completed', 'session-rescued'),
      saveEditedTranscript: updateTranscript,
    },
    log,
  )
  return editor
}

export function editLiveSegment(sessionId: string, segmentId: string, text: string): void {
  const result = (editor ?? attachLiveSegmentEditor()).edit(sessionId, segmentId, text)
  if (result === 'ok') return
  log.warn(`editSegment 거부(${result}): sessionId=${sessionId}, segmentId=${segmentId}`)
  const { code, message } = EDIT_SEGMENT_FAILURES[result]
  throw new VyraError(code, message)
}

export function liveSessionAsEdited(): MeetingLiveSession | null {
  const live = getMeetingModeService().getLiveSession()
  if (!live) return null
  const segments = live.segments.map((segment) => ({
    ...segment,
    text: editor?.editedText(live.sessionId, segment.id) ?? segment.text,
  }))
  return { ...live, segments }
}
