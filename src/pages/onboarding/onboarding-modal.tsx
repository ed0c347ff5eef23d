import { Modal, Progress } from '@mantine/core'
import { useEffect, useState } from 'react'
import { CONFIG_DEFAULTS, type ConfigValues } from '../../shared/settings/config.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useOllamaModelPull } from '../language/use-model-pull.ts'
import { useModelServer } from '../language/use-model-server.ts'
import { useI18n } from '../texts/i18n.tsx'
import { FirstDictation } from './first-dictation.tsx'
import { LocalSetup } from './local-setup.tsx'
import { ModeChoice } from './mode-choice.tsx'
import classes from './onboarding.module.css'
import { OnlineSignIn } from './online-sign-in.tsx'

type OnboardingPhase = 'select_mode' | 'local_ollama_setup' | 'online_auth' | 'success'

const TOTAL_STEPS = 3
const STEP_OF_PHASE: Record<OnboardingPhase, number> = {
  select_mode: 1,
  local_ollama_setup: 2,
  online_auth: 2,
  success: TOTAL_STEPS,
}

/** A write that fails only brings the guide back at the next start. */
async function storeSettings(values: Partial<ConfigValues>): Promise<void> {
  for (const [key, value] of Object.entries(values)) await desktopApi.config.set({ key, value }).catch(() => null)
}

/** Asks once where AI is to run, and ends with a first dictation. */
export function OnboardingModal({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const [phase, setPhase] = useState<OnboardingPhase>('select_mode')
  const [hasOnlineServer, setHasOnlineServer] = useState(false)
  useEffect(
    () => whenAnswered(desktopApi.config.getAll(), ({ onlineApiUrl }) => setHasOnlineServer(Boolean(onlineApiUrl))),
    [],
  )
  const server = useModelServer()
  // Both live as long as the guide, so that a download goes on in sight when the user steps back.
  const model = CONFIG_DEFAULTS.llmModelId
  const pull = useOllamaModelPull({ models: [model], autoSelect: true, onPulled: server.refresh })
  const step = STEP_OF_PHASE[phase]

  const chooseLocal = async () => {
    setPhase('local_ollama_setup')
    await storeSettings({ appUsageMode: 'local', llmBackend: 'local', sttProvider: 'local' })
    server.wake()
  }
  const finish = async (values: Partial<ConfigValues> = {}) => {
    await storeSettings({ ...values, onboardingCompleted: true })
    setPhase('success')
  }
  const skip = async () => {
    await storeSettings({ onboardingCompleted: true })
    onClose()
  }
  const frame = { onBack: () => setPhase('select_mode'), onSkip: () => void skip() }

  return (
    <Modal
      opened
      onClose={onClose}
      size={720}
      withCloseButton={false}
      closeOnEscape={phase === 'success'}
      closeOnClickOutside={phase === 'success'}
      // The window can be moved, minimized and closed meanwhile.
      classNames={{ overlay: classes.belowTitleBar, inner: classes.belowTitleBar }}
      title={t('onboarding.wizard.title')}
    >
      <div className={classes.steps}>
        {t('onboarding.step', { current: step, total: TOTAL_STEPS })}
        <Progress
          value={Math.round((step / TOTAL_STEPS) * 100)}
          size={4}
          aria-label={t('onboarding.wizard.progress')}
        />
      </div>
      {phase === 'select_mode' && (
        <ModeChoice
          hasOnlineServer={hasOnlineServer}
          onLocal={() => void chooseLocal()}
          onOnline={() => setPhase('online_auth')}
          onSkip={frame.onSkip}
        />
      )}
      {phase === 'local_ollama_setup' && (
        <LocalSetup {...frame} server={server} pull={pull} model={model} onFinish={() => void finish()} />
      )}
      {/* Hidden rather than gone, so that an address typed before a step back is still there. */}
      <div hidden={phase !== 'online_auth'}>
        <OnlineSignIn
          {...frame}
          isShown={phase === 'online_auth'}
          onSignedIn={() => finish({ appUsageMode: 'online', llmBackend: 'online' })}
        />
      </div>
      {phase === 'success' && <FirstDictation onClose={onClose} />}
    </Modal>
  )
}
