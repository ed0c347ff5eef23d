import { useEffect } from 'react'
import { EMBEDDING_MODEL_MEGABYTES, EMBEDDING_MODELS } from '../../shared/knowledge/knowledge-state.ts'
import { PullProgress, usePullError } from '../language/pull-progress.tsx'
import { isInstalled } from '../language/recommended-models.ts'
import { useOllamaModelPull } from '../language/use-model-pull.ts'
import { useModelServer } from '../language/use-model-server.ts'
import { openModelGuide } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { CopyLine } from '../ui/copy-line.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './knowledge.module.css'

/** What documents still need before they can be searched; nothing once it is there. */
export function EmbeddingSetup({ onReady }: { onReady: () => void }) {
  const { t } = useI18n()
  const { status, isConnected, isChecking, models, refresh } = useModelServer()
  const pullError = usePullError()
  const [id] = EMBEDDING_MODELS
  const { pullingModelId, progress, error, pull } = useOllamaModelPull({ models: [id], onPulled: refresh })
  const hasModel = EMBEDDING_MODELS.some((model) => isInstalled(model, models))
  const isReady = isConnected && hasModel && !pullingModelId
  useEffect(() => {
    if (isReady) onReady()
  }, [isReady, onReady])
  if (!status || (isChecking && models.length === 0) || isReady) return null
  if (!isConnected) {
    return (
      <div role="status" className={classes.setup}>
        <p>{t('knowledge.error.serverOff')}</p>
        <PhysicalButton onClick={openModelGuide}>{t('shell.localAi.setup')}</PhysicalButton>
      </div>
    )
  }
  const label = t('ollamaGuide.model.pullAria', { model: id })
  return (
    <div role="status" className={classes.setup}>
      <p>{t('knowledge.setup.model', { model: id, size: EMBEDDING_MODEL_MEGABYTES })}</p>
      {pullingModelId ? (
        <PullProgress progress={progress} label={label} />
      ) : (
        <PhysicalButton tone="accent" aria-label={label} onClick={() => void pull(id)}>
          {t('ollamaGuide.model.pull')}
        </PhysicalButton>
      )}
      {error && <p className={classes.failure}>{pullError(error)}</p>}
      <p className={classes.note}>{t('ollamaGuide.terminalHint')}</p>
      <CopyLine text={`ollama pull ${id}`} />
    </div>
  )
}
