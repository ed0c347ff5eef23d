import { useEffect, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useSnapshot } from '../observable.ts'
import { type ModelPullPort, OllamaModelPullController } from './model-pull-controller.ts'

const shellPort: ModelPullPort = {
  pullModel: (modelId) => desktopApi.llm.pullModel({ modelId }),
  setModel: (modelId) => desktopApi.llm.setModel({ modelId }),
  persistModelId: (modelId) => desktopApi.config.set({ key: 'llmModelId', value: modelId }),
  onPullProgress: (listener) => desktopApi.llm.onPullProgress(listener),
}

interface ModelPullView {
  /** What the view offers. */
  models: readonly string[]
  autoSelect?: boolean
  /** Hears of each download that has succeeded. */
  onPulled: () => void
}

export function useOllamaModelPull({ models, autoSelect, onPulled }: ModelPullView) {
  const [controller] = useState(() => new OllamaModelPullController(shellPort, { models, autoSelect }))
  useEffect(() => controller.attach(), [controller])
  useEffect(() => {
    controller.setOnPulled(onPulled)
    return () => controller.setOnPulled(undefined)
  }, [controller, onPulled])
  return { ...useSnapshot(controller), pull: controller.pull, select: controller.select }
}
