import { IconCircleCheck } from '@tabler/icons-react'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import { PullProgress, usePullError } from '../language/pull-progress.tsx'
import { isInstalled } from '../language/recommended-models.ts'
import { ServerStatus } from '../language/server-status.tsx'
import type { useOllamaModelPull } from '../language/use-model-pull.ts'
import type { ModelServer } from '../language/use-model-server.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useOpenAddress } from '../ui/use-open-address.ts'
import { Footer } from './footer.tsx'
import classes from './onboarding.module.css'

interface LocalSetupProps {
  server: ModelServer
  pull: ReturnType<typeof useOllamaModelPull>
  model: string
  onBack: () => void
  onSkip: () => void
  onFinish: () => void
}

export function LocalSetup({ server, pull, model, onBack, onSkip, onFinish }: LocalSetupProps) {
  const { t } = useI18n()
  const openAddress = useOpenAddress()
  const { isConnected, models, activeModel } = server
  const detail = isConnected
    ? models.length > 0 && t('onboarding.local.connectedDetail', { count: models.length, model: activeModel })
    : t('onboarding.local.disconnectedDetail')
  const hasModel = isConnected && (models.length > 0 || pull.pullingModelId !== null)
  return (
    <>
      <ServerStatus server={server} detail={detail} />
      {!isConnected && (
        <section className={classes.box}>
          <h3>{t('onboarding.local.installTitle')}</h3>
          <p>{t('onboarding.local.installStep1')}</p>
          <p>{t('onboarding.local.installStep2')}</p>
          <PhysicalButton size="sm" onClick={() => openAddress(SERVICE_ADDRESSES.modelServerDownload)}>
            {t('onboarding.local.openDownload')}
          </PhysicalButton>
        </section>
      )}
      <ModelDownload isConnected={isConnected} models={models} pull={pull} model={model} />
      <Footer onBack={onBack} onSkip={onSkip}>
        {!hasModel && <span className={classes.finishHint}>{t('onboarding.local.laterHint')}</span>}
        <PhysicalButton tone="accent" autoFocus onClick={onFinish}>
          {t(hasModel ? 'onboarding.local.finish' : 'onboarding.local.withoutAi')}
        </PhysicalButton>
      </Footer>
    </>
  )
}

interface ModelDownloadProps extends Pick<LocalSetupProps, 'pull' | 'model'> {
  isConnected: boolean
  models: ModelServer['models']
}

function ModelDownload({ isConnected, models, pull, model }: ModelDownloadProps) {
  const { t } = useI18n()
  const { pullingModelId, progress, error } = pull
  const describeError = usePullError()
  return (
    <section className={classes.box}>
      <h3>{t('onboarding.local.modelTitle', { model })}</h3>
      <p>{t('onboarding.local.modelDesc')}</p>
      {pullingModelId !== null ? (
        <PullProgress progress={progress} label={t('onboarding.local.pull', { model: pullingModelId })} />
      ) : (
        <>
          {error && (
            <p role="alert" className={classes.failure}>
              {describeError(error)}
            </p>
          )}
          <div className={classes.download}>
            {!isInstalled(model, models) && (
              <PhysicalButton size="sm" disabled={!isConnected} onClick={() => void pull.pull(model)}>
                {t('onboarding.local.pull', { model })}
              </PhysicalButton>
            )}
            {models.length > 0 && (
              <span className={classes.ready}>
                <IconCircleCheck size={16} aria-hidden="true" />
                {t('onboarding.local.modelReady')}
              </span>
            )}
          </div>
        </>
      )}
    </section>
  )
}
