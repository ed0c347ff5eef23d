import { Progress } from '@mantine/core'
import { errorText } from '../../shared/errors/explain-error.ts'
import { useI18n } from '../texts/i18n.tsx'
import classes from './model-guide.module.css'
import type { ModelPullSnapshot } from './model-pull-controller.ts'

export function PullProgress({ progress, label }: { progress: ModelPullSnapshot['progress']; label: string }) {
  const { t } = useI18n()
  const { status, percent } = progress
  return (
    <div className={classes.progress}>
      <div className={classes.progressText}>
        <span>{t(pullStage(status))}</span>
        <span aria-live="off">{percent}%</span>
      </div>
      <Progress value={percent} size={6} aria-label={label} />
    </div>
  )
}

/** The model server tells it in English, with the names of its files. */
function pullStage(status: string) {
  if (status === '' || status === 'pulling manifest') return 'onboarding.statusPreparing'
  if (status.startsWith('pulling ')) return 'onboarding.statusDownloading'
  return status === 'success' ? 'onboarding.statusDone' : 'onboarding.statusChecking'
}

/** What went wrong with a download, in words. */
export function usePullError(): (error: NonNullable<ModelPullSnapshot['error']>) => string {
  const { t } = useI18n()
  return ({ stage, failure }) => {
    const message = errorText(failure, t)
    return stage === 'pull' ? t('onboarding.failed', { message }) : message
  }
}
