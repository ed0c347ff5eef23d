import { useCallback, useEffect, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type {
  ComponentSource,
  RuntimeComponent,
  RuntimeComponentStatus,
  WhisperModelInfo,
} from '../../shared/speech/types.ts'
import { answerOf, desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { releaseIfCurrent, runModelDownload } from './model-download.ts'

export type InstalledComponent = RuntimeComponentStatus & { source: ComponentSource }

interface Progress<Id> {
  id: Id
  percent: number
}

/** Progress reaches every view of a download, but its end only the one that has asked for it: it tells the others. */
const endListeners = new Set<(modelId: string) => void>()

/** The local engine's models and programs, with whatever is being downloaded, whoever started it. */
export function useSpeechEngine() {
  const { t } = useI18n()
  const [models, setModels] = useState<readonly WhisperModelInfo[]>([])
  const [download, setDownload] = useState<Progress<string> | null>(null)
  const [downloadError, setDownloadError] = useState<{ modelId: string; message: string } | null>(null)
  const [components, setComponents] = useState<readonly InstalledComponent[]>([])
  const [install, setInstall] = useState<Progress<RuntimeComponent> | null>(null)
  const [installError, setInstallError] = useState<{ component: RuntimeComponent; message: string } | null>(null)

  const loadModels = useCallback(() => whenAnswered(desktopApi.stt.getModels(), setModels), [])
  const loadComponents = useCallback(() => whenAnswered(desktopApi.runtime.getStatus(), setComponents), [])

  useEffect(() => {
    loadModels()
    loadComponents()
    const subscriptions = [
      desktopApi.stt.onDownloadProgress(({ modelId, percent }) => {
        setDownload(percent >= 100 ? null : { id: modelId, percent })
        if (percent >= 100) loadModels()
      }),
      desktopApi.runtime.onProgress(({ component, phase, percent }) => {
        setInstall(phase === 'done' ? null : { id: component, percent })
        if (phase === 'done') loadComponents()
      }),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [loadModels, loadComponents])

  useEffect(() => {
    const release = (modelId: string) =>
      setDownload((before) => (releaseIfCurrent(before?.id ?? null, modelId) === null ? null : before))
    endListeners.add(release)
    return () => void endListeners.delete(release)
  }, [])
  const release = (modelId: string) => {
    for (const listener of endListeners) listener(modelId)
  }

  const downloadModel = (modelId: string) =>
    void runModelDownload(
      modelId,
      { download: (id) => desktopApi.stt.downloadModel({ modelId: id }) },
      {
        started(id) {
          setDownloadError(null)
          setDownload({ id, percent: 0 })
        },
        succeeded(id) {
          release(id)
          loadModels()
        },
        cancelled: release,
        failed(id, error) {
          release(id)
          setDownloadError({ modelId: id, message: errorText(error, t) })
        },
      },
    )

  const installComponent = async (component: RuntimeComponent) => {
    setInstallError(null)
    setInstall({ id: component, percent: 0 })
    const answer = await answerOf(desktopApi.runtime.ensure({ component }))
    if (!answer.success) setInstallError({ component, message: errorText(answer.error, t) })
    setInstall(null)
    loadComponents()
  }

  return {
    models,
    /** It is neither here nor to be had, so that no model is of use. */
    isMissing: components.some(
      ({ component, installed, source }) => component === 'sidecar' && source === 'nowhere' && !installed,
    ),
    download,
    downloadError,
    downloadModel,
    components,
    install,
    installError,
    installComponent: (component: RuntimeComponent) => void installComponent(component),
  }
}
