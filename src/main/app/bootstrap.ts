import { app, dialog } from 'electron'
import { errorText } from '../../shared/errors/explain-error.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { getLogger } from '../system/logger.ts'
import { getIsQuitting, setIsQuitting } from '../system/run-state.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { setupLifecycle } from './lifecycle.ts'
import { criticalStep, type StartupStep, WINDOW_STEPS } from './window-steps.ts'

const log = getLogger('bootstrap')

export async function bootstrap(): Promise<void> {
  setupLifecycle()
  const starts =
    (await runSteps(WINDOW_STEPS)) &&
    (await loadAndRun('early-services', async () => (await import('./early-steps.ts')).EARLY_STEPS))
  if (!starts) return
  await loadAndRun('services', async () => {
    const { registerCoreShutdownSteps, SERVICE_STEPS } = await import('./startup-steps.ts')
    registerCoreShutdownSteps()
    return SERVICE_STEPS
  })
}

async function loadAndRun(name: string, load: () => Promise<readonly StartupStep[]>): Promise<boolean> {
  let steps: readonly StartupStep[] = []
  const loading = criticalStep(name, async () => {
    steps = await load()
  })
  return (await runSteps([loading])) && runSteps(steps)
}

/**
 * Starts the services one after another. Without a critical one the program ends; without another it goes on.
 * Answers whether it does.
 */
export async function runSteps(steps: readonly StartupStep[]): Promise<boolean> {
  for (const { name, critical, start } of steps) {
    // What starts now would find its disposal already over.
    if (getIsQuitting()) return false
    try {
      await start()
      log.info(`[bootstrap] ${name} initialized`)
    } catch (thrown) {
      log.error(`[bootstrap] ${name} failed:`, thrown)
      if (critical) {
        const t = getPopupTranslator()
        // An empty one would cover the message.
        getMainWindow()?.destroy()
        // Nor may another one open behind it.
        setIsQuitting(true)
        const title = t('shell.startFailed.title')
        // An error box would stop this thread, which then hears of no end of the session.
        await dialog.showMessageBox({ type: 'error', title, message: title, detail: errorText(thrown, t) })
        app.quit()
        return false
      }
    }
  }
  return true
}
