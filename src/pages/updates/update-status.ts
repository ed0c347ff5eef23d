import { useCallback, useEffect, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { ErrorCode, type IPCResult } from '../../shared/errors.ts'
import type { TextParameters } from '../../shared/texts/lookup.ts'
import type { TextKey, Translate } from '../../shared/texts/text-key.ts'
import type { UpdateStatus } from '../../shared/updates/update-status.ts'
import { desktopApi, follow } from '../desktop-api.ts'

interface UpdateMessage {
  key: TextKey
  params?: TextParameters
  tone: 'normal' | 'accent' | 'danger'
}

export function progressPercent(status: UpdateStatus): number {
  return Math.min(100, Math.max(0, Math.round(status.progress?.percent ?? 0)))
}

/** The sentence of the settings section. */
export function describeUpdateStatus(status: UpdateStatus, t: Translate): UpdateMessage {
  const version = status.version ?? ''
  switch (status.phase) {
    case 'available': {
      const kind = status.skipped ? 'skipped' : status.isMandatory ? 'availableMandatory' : 'available'
      return { key: `update.status.${kind}`, params: { version }, tone: 'accent' }
    }
    case 'downloading':
      return { key: 'update.status.downloading', params: { version, percent: progressPercent(status) }, tone: 'accent' }
    case 'downloaded':
      return { key: 'update.status.downloaded', params: { version }, tone: 'accent' }
    case 'error': {
      const message = errorText({ code: ErrorCode.AppUpdateFailed, reason: status.reason }, t)
      return { key: 'update.status.error', params: { message }, tone: 'danger' }
    }
    case 'up-to-date':
      return { key: 'update.status.upToDate', tone: 'normal' }
    default:
      return { key: `update.status.${status.phase}`, tone: 'normal' }
  }
}

export function primaryUpdateAction({ phase }: UpdateStatus): 'download' | 'install' | 'check' | null {
  if (phase === 'available') return 'download'
  if (phase === 'downloaded') return 'install'
  return phase === 'disabled' || phase === 'downloading' || phase === 'checking' ? null : 'check'
}

/** The title bar speaks only while there is something to act on. */
export function updateChipMessage(status: UpdateStatus | null): UpdateMessage | null {
  if (status?.phase === 'available') {
    return { key: 'update.chip.available', params: { version: status.version ?? '' }, tone: 'accent' }
  }
  if (status?.phase === 'downloading') {
    return { key: 'update.chip.downloading', params: { percent: progressPercent(status) }, tone: 'normal' }
  }
  return status?.phase === 'downloaded' ? { key: 'update.chip.downloaded', tone: 'accent' } : null
}

export function useAppUpdateStatus() {
  const [status, setStatus] = useState<UpdateStatus | null>(null)
  const [busy, setBusy] = useState(false)

  useEffect(() => {
    const { appUpdate } = desktopApi
    return follow(appUpdate.getStatus(), appUpdate.onStatusChanged, setStatus)
  }, [])

  const run = useCallback(async (request: () => Promise<IPCResult<UpdateStatus>>) => {
    setBusy(true)
    try {
      const answer = await request()
      if (answer.success) setStatus(answer.data)
    } catch {
      // The status stays as it was; the main process has logged the failure.
    } finally {
      setBusy(false)
    }
  }, [])

  return {
    status,
    busy,
    check: () => void run(() => desktopApi.appUpdate.check()),
    download: () => void run(() => desktopApi.appUpdate.download()),
    install: () => void run(() => desktopApi.appUpdate.install()),
  }
}
