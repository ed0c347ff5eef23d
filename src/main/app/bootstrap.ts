import { app, dialog } from 'electron'
import { errorText } from '../../shared/errors/explain-error.ts'
import { getLogger } from '../system/logger.ts'
import { getIsQuitting } from '../system/run-state.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { setupLifecycle } from './lifecycle.ts'
import { registerCoreShutdownSteps, STARTUP_STEPS, type StartupStep } from './startup-steps.ts'

const log = getLogger('bootstrap')

/** Starts the services one after another. Without a critical one the program ends; without another it goes on. */
export async function bootstrap(steps: readonly StartupStep[] = STARTUP_STEPS): Promise<void> {
  setupLifecycle()
  registerCoreShutdownSteps()
  for (const { name, critical, start } of steps) {
    // What starts now would find its disposal already over.
    if (getIsQuitting()) return
    try {
      await start()
      log.info(`[bootstrap] ${name} initialized`)
    } catch (thrown) {
      log.error(`[bootstrap] ${name} failed:`, thrown)
      if (critical) {
        const t = getPopupTranslator()
        dialog.showErrorBox(t('shell.startFailed.title'), errorText(thrown, t))
        app.quit()
        return
      }
    }
  }
}
