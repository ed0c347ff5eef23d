import type { Translate } from '../../shared/texts/text-key.ts'
import type { NotifyOptions } from '../ui/notices.tsx'

/** For failures with the user's words in them: long enough to be read and tried again. */
const RETRY_NOTICE_MS = 30_000

export function offerRetry(t: Translate, retry: () => void): Pick<NotifyOptions, 'duration' | 'action'> {
  return { duration: RETRY_NOTICE_MS, action: { label: t('common.retry'), onClick: retry } }
}
