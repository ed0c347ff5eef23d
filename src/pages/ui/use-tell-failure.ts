import { useCallback, useRef } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from './notices.tsx'

/** Says a failure in a notice. Never changes, so that it can stand in any list of dependencies. */
export function useTellFailure(): (failure: Failure) => void {
  const notify = useNotify()
  const { t } = useI18n()
  const latest = useRef({ notify, t })
  latest.current = { notify, t }
  return useCallback((failure) => {
    const { notify, t } = latest.current
    notify({ message: errorText(failure, t), severity: 'error' })
  }, [])
}
