import { useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { Answer } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'

interface TitleDraft {
  title: string | null
  rename: (title: string) => Promise<Answer<unknown>>
  onClose: () => void
}

/** The new title of a meeting. It stays open until it is stored or dropped. */
export function useTitleDraft({ title, rename, onClose }: TitleDraft) {
  const { t } = useI18n()
  const notify = useNotify()
  const [text, write] = useState(title ?? '')
  const { isBusy, exclusively } = useExclusive()
  const submitRename = () =>
    void exclusively(async () => {
      const wanted = text.trim()
      if (!wanted) return
      const answer = await rename(wanted)
      if (answer.success) onClose()
      else notify({ message: t('meetings.renameFailed', { message: errorText(answer.error, t) }), severity: 'error' })
    })
  return { text, write, isBusy, submitRename }
}
