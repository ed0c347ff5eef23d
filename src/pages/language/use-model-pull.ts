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

/** Downloads of one view; `onPulled` hears of each that has succeeded. */
export function useOllamaModelPull({ autoSelect, onPulled }: { autoSelect?: boolean; onPulled: () => void }) {
  const [controller] = useState(() => new OllamaModelPullController(shellPort, { autoSelect }))
  useEffect(() => controller.attach(), [controller])
  useEffect(() => {
    controller.setOnPulled(onPulled)
    return () => controller.setOnPulled(undefined)
  }, [controller, onPulled])
  return { ...useSnapshot(controller), pull: controller.pull, select: controller.select }
}
