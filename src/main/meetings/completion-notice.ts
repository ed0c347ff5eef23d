import { Notification } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('MeetingModeService')

export function notifyOfCompletion(): void {
  try {
    new Notification({
      title: '녹음 완료',
      body: '전사가 완료되었습니다. 문서 생성 탭에서 회의록을 만들어보세요.',
    }).show()
  } catch (thrown) {
    log.warn(`완료 알림 실패: ${causeOf(thrown)}`)
  }
}
