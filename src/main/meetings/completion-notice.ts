import { Notification } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { showMainWindow } from '../windows/main-window.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

const log = getLogger('MeetingModeService')

export function notifyOfCompletion({ hasAllWords }: { hasAllWords: boolean }): void {
  try {
    const t = getPopupTranslator()
    const notice = new Notification({
      title: t('meetings.done.title'),
      body: hasAllWords ? t('meetings.done.body', { tab: t('meetings.tab.documents') }) : t('meetings.done.incomplete'),
    })
    notice.on('click', () => showMainWindow())
    notice.show()
  } catch (thrown) {
    log.warn(`완료 알림 실패: ${causeOf(thrown)}`)
  }
}
