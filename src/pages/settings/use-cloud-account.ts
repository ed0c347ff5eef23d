import { useCallback, useEffect, useRef, useState } from 'react'
import type { CloudSyncState } from '../../shared/cloud/cloud-account.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'

const SIGNED_OUT: CloudSyncState = {
  configured: true,
  authenticated: false,
  trouble: null,
  userEmail: null,
  lastSyncAt: null,
  syncing: false,
  pendingChanges: 0,
  failedChanges: 0,
}

/** The account as the main process keeps it, and what came of the last thing that the user asked for. */
export function useCloudAccount() {
  const { t } = useI18n()
  const [state, setState] = useState(SIGNED_OUT)
  const [error, setError] = useState<string | null>(null)
  const [info, setInfo] = useState<string | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const [syncsAudio, setSyncsAudio] = useState(true)
  const latest = useRef(0)

  const reload = useCallback(() => {
    latest.current += 1
    const number = latest.current
    whenAnswered(desktopApi.cloudSync.getState(), (answer) => {
      if (number === latest.current) setState(answer)
    })
  }, [])

  useEffect(() => {
    reload()
    whenAnswered(desktopApi.config.get({ key: 'cloudSyncAudio' }), (stored) => setSyncsAudio(stored !== false))
    const subscriptions = [
      desktopApi.cloudSync.onAuthChanged(({ user }) => {
        if (user) {
          setError(null)
          setInfo(null)
        }
        reload()
      }),
      desktopApi.cloudSync.onSyncComplete(({ errors }) => {
        // What went wrong before is made good.
        if (errors.length === 0) setError(null)
        reload()
      }),
      desktopApi.cloudSync.onSyncError((failure) => {
        setError(errorText(failure, t))
        setInfo(null)
        reload()
      }),
    ]
    return () => {
      latest.current += 1
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [reload, t])

  const whileBusy = async (work: () => Promise<void>) => {
    setIsBusy(true)
    try {
      await work()
    } catch (thrown) {
      setError(errorText(thrown, t))
    } finally {
      setIsBusy(false)
      reload()
    }
  }

  const { trouble } = state
  return {
    state,
    error: error ?? (trouble && !info ? errorText({ reason: { key: `cloudSync.error.${trouble}` } }, t) : null),
    info,
    isBusy,
    syncsAudio,
    signIn: (provider: 'google' | 'github') =>
      whileBusy(async () => {
        setError(null)
        const answer = await desktopApi.cloudSync.signIn({ provider })
        if (answer.success) setInfo(t('cloudSync.browserPending'))
        else setError(errorText(answer.error, t))
      }),
    signOut: () =>
      whileBusy(async () => {
        setError(null)
        const answer = await desktopApi.cloudSync.signOut()
        // They aren't in the lists until then.
        if (answer.success) setInfo(joinSentences(t('cloudSync.signedOut'), t('cloudSync.error.expired.next')))
        else setError(errorText(answer.error, t))
      }),
    syncNow: () =>
      whileBusy(async () => {
        setError(null)
        setInfo(null)
        const runs = [await desktopApi.cloudSync.pushAll(), await desktopApi.cloudSync.pullAll()]
        const failure = runs.find((run) => !run.success)
        if (failure && !failure.success) setError(errorText(failure.error, t))
        const count = runs.reduce((sum, run) => sum + (run.success ? run.data.pushed : 0), 0)
        const errors = runs.reduce((sum, run) => sum + (run.success ? run.data.errors.length : 1), 0)
        if (errors === 0) setInfo(t('cloudSync.done', { count }))
        else if (count > 0) setInfo(t('cloudSync.doneWithErrors', { count, errors }))
        else if (!failure) setError(errorText({ reason: { key: 'cloudSync.error.run' } }, t))
      }),
    setSyncsAudio(value: boolean) {
      setSyncsAudio(value)
      desktopApi.config.set({ key: 'cloudSyncAudio', value }).catch(() => undefined)
    },
  }
}
