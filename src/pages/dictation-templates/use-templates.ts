import { useCallback, useEffect, useRef, useState } from 'react'
import type { DictationTemplate, TemplateSessionState } from '../../shared/dictation/templates.ts'
import { desktopApi } from '../desktop-api.ts'

/** The templates and the one that is being dictated, followed while they are shown. */
export function useTemplates() {
  const [templates, setTemplates] = useState<readonly DictationTemplate[]>([])
  const [session, setSession] = useState<TemplateSessionState | null>(null)
  const [lastOutput, setLastOutput] = useState<string | null>(null)
  const [isLoading, setIsLoading] = useState(true)
  const latestLoad = useRef(0)
  const sessionEvents = useRef(0)

  const reload = useCallback(async () => {
    latestLoad.current += 1
    const number = latestLoad.current
    const isLatest = () => number === latestLoad.current
    setIsLoading(true)
    try {
      const list = await desktopApi.dictationTemplate.getAll()
      if (!isLatest()) return
      if (list.success) setTemplates(list.data)
      const events = sessionEvents.current
      const state = await desktopApi.dictationTemplate.getSessionState()
      if (isLatest() && state.success && events === sessionEvents.current) setSession(state.data)
    } catch {
      // What was known stays on screen.
    } finally {
      if (isLatest()) setIsLoading(false)
    }
  }, [])

  useEffect(() => {
    const follow = (state: TemplateSessionState | null) => {
      sessionEvents.current += 1
      setSession(state)
    }
    void reload()
    const subscriptions = [
      desktopApi.dictationTemplate.onSessionStateChanged(follow),
      desktopApi.dictationTemplate.onSessionCompleted(({ outputText }) => {
        follow(null)
        setLastOutput(outputText || null)
        void reload()
      }),
      desktopApi.app.onDataChanged((event) => {
        if (event.type === 'cloud-sync' && event.entities.includes('user_templates')) void reload()
      }),
    ]
    return () => {
      latestLoad.current += 1
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [reload])

  return {
    templates,
    session,
    lastOutput,
    isLoading,
    reload,
    forgetOutput: () => setLastOutput(null),
    cancel() {
      const end = () => setSession(null)
      desktopApi.dictationTemplate.cancelSession().then(end, end)
    },
  }
}
