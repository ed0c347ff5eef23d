import type { CaptionSegment } from '../../shared/captions/captions.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { MeetingLiveSession } from '../../shared/meetings/meetings.ts'
import { getLogger } from '../system/logger.ts'
import { LiveSegmentEditor, type LiveSegmentEditResult, normalizeSegmentText } from './live-segment-editor.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { updateTranscript } from './meeting-records.ts'

const log = getLogger('meeting-mode-handlers')

const EDIT_SEGMENT_FAILURES: Record<Exclude<LiveSegmentEditResult, 'ok'>, { code: number; message: string }> = {
  'not-live': { code: ErrorCode.MeetingNotRecording, message: '진행 중인 회의 세션이 아닙니다' },
  'unknown-segment': { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '수정할 발화를 찾을 수 없습니다' },
  empty: { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '빈 내용으로는 수정할 수 없습니다' },
}

let editor: LiveSegmentEditor | undefined

/** The corrected lines as a reopened recording view shows them; the recording itself keeps what was heard. */
let shown = { sessionId: '', texts: new Map<string, string>() }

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
  if (result !== 'ok') {
    log.warn(`editSegment 거부(${result}): sessionId=${sessionId}, segmentId=${segmentId}`)
    const { code, message } = EDIT_SEGMENT_FAILURES[result]
    throw new VyraError(code, message)
  }
  if (shown.sessionId !== sessionId) shown = { sessionId, texts: new Map() }
  shown.texts.set(segmentId, normalizeSegmentText(text))
}

export function liveSessionAsEdited(): MeetingLiveSession | null {
  const live = getMeetingModeService().getLiveSession()
  if (live?.sessionId !== shown.sessionId) return live
  const withEdit = (segment: CaptionSegment) => ({ ...segment, text: shown.texts.get(segment.id) ?? segment.text })
  return { ...live, segments: live.segments.map(withEdit) }
}
