import { holdRequests } from '../ipc/handle.ts'
import { initConfigService } from '../settings/config-service.ts'
import { tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { initLoggerService } from '../system/logger.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { createMainWindow, firstPageFound } from '../windows/main-window.ts'
import { createTray } from './tray.ts'

export interface StartupStep {
  name: string
  /** Whether the program can't go on without it. */
  critical: boolean
  start(): unknown
}

export const step = (name: string, start: () => unknown): StartupStep => ({ name, critical: false, start })
export const criticalStep = (name: string, start: () => unknown): StartupStep => ({ name, critical: true, start })

/** In this order. The database's code, and all other services, are only loaded once the window's page is on the way. */
export const WINDOW_STEPS: readonly StartupStep[] = [
  step('logger', initLoggerService),
  step('config', initConfigService),
  criticalStep('create-windows', () => {
    holdRequests()
    createMainWindow()
  }),
  step('tray', createTray),
  step('input-hook', hearKeysSoon),
  criticalStep('database', async () => (await import('./startup-database.ts')).openDatabase()),
  step('navigation', firstPageFound),
]

/** It takes longer to start than all services that listen to it. */
function hearKeysSoon() {
  getShutdownRegistry().register({ name: 'input-hook', dispose: tryAcquireGlobalInputHook() })
}
