import { useRef, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { ConfirmDialog } from '../ui/confirm-dialog.tsx'
import { ClearAllHistoryFlow, type ClearAllHistoryPort, type ClearAllHistoryState } from './clear-all-flow.ts'
import classes from './records.module.css'

const shellPort: ClearAllHistoryPort = {
  async countAll() {
    const answer = await desktopApi.history.getAll({ page: 0, pageSize: 1, sortOrder: 'desc' })
    return answer.success ? answer.data.total : null
  },
  async deleteAll() {
    return (await desktopApi.history.deleteAll()).success
  },
}

export function useClearAllHistory(onSettled: (deleted: boolean) => void) {
  const [state, setState] = useState<ClearAllHistoryState>({ phase: 'idle' })
  const flow = useRef<ClearAllHistoryFlow>(undefined)
  flow.current ??= new ClearAllHistoryFlow(shellPort, setState)
  const { current } = flow
  return {
    state,
    request: () => void current.request(),
    cancel: () => current.cancel(),
    confirm: async () => {
      if (current.getState().phase === 'confirming') onSettled(await current.confirm())
    },
  }
}

interface ClearAllHistoryDialogProps {
  state: ClearAllHistoryState
  filtered: boolean
  onCancel: () => void
  onConfirm: () => void
}

export function ClearAllHistoryDialog({ state, filtered, onCancel, onConfirm }: ClearAllHistoryDialogProps) {
  const { t } = useI18n()
  return (
    <ConfirmDialog
      open={'count' in state}
      title={t('records.clearAllTitle')}
      body={
        <>
          {t('records.clearAllBody', { count: 'count' in state ? state.count : 0 })}
          {filtered && <p className={classes.warning}>{t('records.clearAllIgnoresFilter')}</p>}
        </>
      }
      confirmLabel={t('records.clearAllConfirm')}
      destructive
      busy={state.phase === 'deleting'}
      onClose={onCancel}
      onConfirm={onConfirm}
    />
  )
}
