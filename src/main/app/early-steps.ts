import { tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { firstPageAsks } from '../windows/main-window.ts'
import { openDatabase } from './startup-database.ts'
import { createTray } from './tray.ts'
import { criticalStep, type StartupStep, step } from './window-steps.ts'

/** In this order, while the window's process starts. The page asks for its settings as soon as it has its scripts. */
export const EARLY_STEPS: readonly StartupStep[] = [
  step('input-hook', hearKeysSoon),
  criticalStep('database', openDatabase),
  step('tray', createTray),
  step('page', firstPageAsks),
]

/** It takes longer to start than all services that listen to it. */
function hearKeysSoon() {
  getShutdownRegistry().register({ name: 'input-hook', dispose: tryAcquireGlobalInputHook() })
}
