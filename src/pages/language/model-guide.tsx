import { Group, Modal, TextInput } from '@mantine/core'
import { type FormEvent, type ReactNode, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { isSameModelFamily } from '../../shared/language/writing-models.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { unitText } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { CopyLine } from '../ui/copy-line.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { useFocusBefore } from '../ui/use-focus-return.ts'
import { useOpenAddress } from '../ui/use-open-address.ts'
import classes from './model-guide.module.css'
import { PullProgress, usePullError } from './pull-progress.tsx'
import { findInstalledVariant, isInstalled, RECOMMENDED_MODELS } from './recommended-models.ts'
import { ServerStatus } from './server-status.tsx'
import { useOllamaModelPull } from './use-model-pull.ts'
import { type ModelServer, useModelServer } from './use-model-server.ts'

/** Walks the user through setting up the local model server. */
export function OllamaGuideModal({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const openAddress = useOpenAddress()
  const server = useModelServer()
  useFocusBefore()
  const detail = t('ollamaGuide.status.detail', {
    url: server.status?.serverUrl || CONFIG_DEFAULTS.ollamaServerUrl,
    model: server.activeModel || '—',
  })
  return (
    <Modal
      opened
      onClose={onClose}
      size="lg"
      title={t('ollamaGuide.title')}
      closeButtonProps={{ 'aria-label': t('common.close') }}
    >
      <ServerStatus server={server} detail={detail} />
      <Step title={t('ollamaGuide.step1.title')}>
        <div className={classes.textWithButton}>
          <p>{t('ollamaGuide.step1.desc')}</p>
          <PhysicalButton size="sm" onClick={() => openAddress(SERVICE_ADDRESSES.modelServerDownload)}>
            {t('ollamaGuide.step1.download')}
          </PhysicalButton>
        </div>
      </Step>
      <Models server={server} />
      <TryModel isConnected={server.isConnected} model={server.activeModel} />
      <Group justify="space-between" mt={24}>
        <span className={classes.footnote}>{t('ollamaGuide.footer')}</span>
        <PhysicalButton onClick={onClose}>{t('common.close')}</PhysicalButton>
      </Group>
    </Modal>
  )
}

function Step({ title, aside, children }: { title: string; aside?: string; children: ReactNode }) {
  return (
    <section className={classes.step}>
      <div className={classes.stepHead}>
        <PhosphorText variant="heading" component="h3">
          {title}
        </PhosphorText>
        {aside && <span className={classes.footnote}>{aside}</span>}
      </div>
      {children}
    </section>
  )
}

function Models({ server }: { server: ModelServer }) {
  const { t, locale } = useI18n()
  const { isConnected, models, activeModel, refresh } = server
  const { pullingModelId, progress, error, pull, select } = useOllamaModelPull({
    models: RECOMMENDED_MODELS.map(({ id }) => id),
    onPulled: refresh,
  })
  const describeError = usePullError()

  const controlOf = (id: string, name: string) => {
    const installed = findInstalledVariant(id, models)
    if (installed === undefined) {
      return (
        <PhysicalButton
          size="sm"
          disabled={!isConnected || pullingModelId !== null}
          aria-label={t('ollamaGuide.model.pullAria', { model: name })}
          onClick={() => void pull(id)}
        >
          {t('ollamaGuide.model.pull')}
        </PhysicalButton>
      )
    }
    if (isSameModelFamily(activeModel, id) && isInstalled(activeModel, models)) {
      return <TactileBadge tone="success">{t('ollamaGuide.model.inUse')}</TactileBadge>
    }
    return (
      <PhysicalButton size="sm" onClick={() => void select(installed).then(refresh)}>
        {t('ollamaGuide.model.select')}
      </PhysicalButton>
    )
  }

  return (
    <Step title={t('ollamaGuide.step2.title')} aside={t('ollamaGuide.step2.installedCount', { count: models.length })}>
      <p>{t('ollamaGuide.step2.desc')}</p>
      {error && (
        <p role="alert" className={classes.note} data-tone="danger">
          {error.modelId} — {describeError(error)}
        </p>
      )}
      <ul className={classes.models}>
        {RECOMMENDED_MODELS.map(({ id, name, gigabytes, description }, index) => (
          <li key={id}>
            <div className={classes.model}>
              <div className={classes.modelText}>
                <strong>{name}</strong>
                <span className={classes.footnote}>{unitText(gigabytes, 'gigabyte', locale)}</span>
                {index === 0 && <TactileBadge tone="accent">{t('ollamaGuide.model.recommended')}</TactileBadge>}
                <small>{t(description)}</small>
              </div>
              {pullingModelId !== id && controlOf(id, name)}
            </div>
            {pullingModelId === id && (
              <PullProgress progress={progress} label={t('ollamaGuide.model.pullAria', { model: name })} />
            )}
          </li>
        ))}
      </ul>
      <p>{t('ollamaGuide.terminalHint')}</p>
      <CopyLine text={`ollama pull ${CONFIG_DEFAULTS.llmModelId}`} />
    </Step>
  )
}

/** An answer comes below what is in sight. As one function, React calls it only when the answer comes. */
const bringIntoSight = (note: HTMLElement | null) => note?.scrollIntoView({ block: 'nearest' })

function TryModel({ isConnected, model }: { isConnected: boolean; model: string }) {
  const { t } = useI18n()
  const [sentence, setSentence] = useState(() => t('ollamaGuide.test.sample'))
  /** Without an author it tells of a failure. */
  const [result, setResult] = useState<{ text: string; author?: string } | null>(null)
  const { isBusy, exclusively } = useExclusive()

  const run = async () => {
    setResult(null)
    const answer = await answerOf(desktopApi.llm.process({ text: sentence, action: 'refine' }))
    if (answer.success && answer.data) {
      setResult({ text: answer.data.processedText, author: model })
      return
    }
    const text = answer.success
      ? t('ollamaGuide.test.noResponse')
      : t('ollamaGuide.test.error', { message: errorText(answer.error, t) })
    setResult({ text })
  }
  const onSubmit = (event: FormEvent) => {
    event.preventDefault()
    if (isConnected && sentence.trim()) void exclusively(run)
  }

  return (
    <Step title={t('ollamaGuide.step3.title')}>
      <p>{t('ollamaGuide.step3.desc')}</p>
      <form className={classes.tryLine} onSubmit={onSubmit}>
        <TextInput
          value={sentence}
          placeholder={t('ollamaGuide.test.placeholder')}
          aria-label={t('ollamaGuide.test.inputLabel')}
          onChange={(event) => setSentence(event.currentTarget.value)}
        />
        <PhysicalButton type="submit" busy={isBusy} disabled={!isConnected}>
          {t(isBusy ? 'ollamaGuide.test.running' : 'ollamaGuide.test.run')}
        </PhysicalButton>
      </form>
      {result?.text && (
        <div
          ref={bringIntoSight}
          role="status"
          className={classes.note}
          data-tone={result.author ? undefined : 'danger'}
        >
          {result.author && <strong>{t('ollamaGuide.test.result', { model: result.author })}</strong>}
          <div>{result.text}</div>
        </div>
      )}
    </Step>
  )
}
