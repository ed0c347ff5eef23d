import { Group, Modal } from '@mantine/core'
import { type ReactNode, useState } from 'react'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import { providerMeta } from '../../shared/speech/providers.ts'
import { useI18n } from '../texts/i18n.tsx'
import { CopyLine } from '../ui/copy-line.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { useOpenAddress } from '../ui/use-open-address.ts'
import classes from './key-guide.module.css'

const { keyPages } = SERVICE_ADDRESSES
const PROVIDERS = ['groq', 'deepgram', 'google', 'assemblyai'] as const
const DEVICE_AUTH_COMMAND = 'codex login --device-auth'
const TABS = ['apiKey', 'codex', 'providers'] as const

interface KeyGuideProps {
  open: boolean
  onClose: () => void
}

/** How to come by the keys for speech recognition in the cloud. The chosen tab outlives a closing. */
export function CodexOAuthGuideModal({ open, onClose }: KeyGuideProps) {
  const { t } = useI18n()
  const [tab, setTab] = useState<(typeof TABS)[number]>('apiKey')
  const bodies = {
    apiKey: <ApiKeySteps />,
    codex: <CodexSteps />,
    providers: <Providers />,
  }
  return (
    <Modal
      opened={open}
      onClose={onClose}
      size="lg"
      title={t('codexGuide.title')}
      closeButtonProps={{ 'aria-label': t('common.close') }}
    >
      <SegmentControl
        ariaLabel={t('codexGuide.title')}
        size="small"
        value={tab}
        onChange={setTab}
        options={TABS.map((value) => ({ value, label: t(`codexGuide.tab.${value}`) }))}
      />
      <div role="tabpanel" aria-label={t(`codexGuide.tab.${tab}`)} className={classes.body}>
        {bodies[tab]}
      </div>
      <Group justify="flex-end" mt={16}>
        <PhysicalButton onClick={onClose}>{t('common.close')}</PhysicalButton>
      </Group>
    </Modal>
  )
}

function Intro({ title, text }: { title: string; text: string }) {
  return (
    <div className={classes.intro}>
      <h3>{title}</h3>
      <p>{text}</p>
    </div>
  )
}

function Step({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section className={classes.step}>
      <div>
        <h4>{title}</h4>
        {children}
      </div>
      {action}
    </section>
  )
}

function ApiKeySteps() {
  const { t } = useI18n()
  const openAddress = useOpenAddress()
  return (
    <>
      <Intro title={t('codexGuide.apiKey.introTitle')} text={t('codexGuide.apiKey.introDesc')} />
      <Step
        title={t('codexGuide.apiKey.step1.title')}
        action={
          <PhysicalButton size="sm" onClick={() => openAddress(keyPages.openai)}>
            {t('codexGuide.apiKey.step1.action')}
          </PhysicalButton>
        }
      >
        <p>{t('codexGuide.apiKey.step1.desc')}</p>
      </Step>
      <Step title={t('codexGuide.apiKey.step2.title')}>
        <p>{t('codexGuide.apiKey.step2.desc')}</p>
        <p data-warning>{t('codexGuide.apiKey.step2.warning')}</p>
      </Step>
      <Step title={t('codexGuide.apiKey.step3.title')}>
        <p>{t('codexGuide.apiKey.step3.desc')}</p>
      </Step>
    </>
  )
}

function CodexSteps() {
  const { t } = useI18n()
  return (
    <>
      <Intro title={t('codexGuide.codex.introTitle')} text={t('codexGuide.codex.introDesc')} />
      <Step title={t('codexGuide.codex.step1.title')}>
        <CopyLine text={DEVICE_AUTH_COMMAND} label={t('codexGuide.copyCommand')} />
        <p>{t('codexGuide.codex.step1.desc')}</p>
      </Step>
      <Step title={t('codexGuide.codex.step2.title')}>
        <ul>
          <li>{t('codexGuide.codex.step2.proxy')}</li>
          <li>{t('codexGuide.codex.step2.expired')}</li>
        </ul>
      </Step>
    </>
  )
}

function Providers() {
  const { t } = useI18n()
  const openAddress = useOpenAddress()
  return (
    <>
      <p>{t('codexGuide.providers.intro')}</p>
      {PROVIDERS.map((id) => {
        const name = providerMeta(id)?.name ?? id
        return (
          <Step
            key={id}
            title={name}
            action={
              <PhysicalButton size="sm" onClick={() => openAddress(keyPages[id])}>
                {t('codexGuide.providers.open', { name: name.split(' ')[0] ?? name })}
              </PhysicalButton>
            }
          >
            <p>{t(`codexGuide.providers.${id}`)}</p>
          </Step>
        )
      })}
    </>
  )
}
