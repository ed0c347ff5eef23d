import { holdRequests } from '../ipc/handle.ts'
import { initConfigService } from '../settings/config-service.ts'
import { answerWithSettings } from '../settings/requests.ts'
import { initLoggerService } from '../system/logger.ts'
import { createMainWindow, firstPageFound, openFirstWindow } from '../windows/main-window.ts'

export interface StartupStep {
  name: string
  /** Whether the program can't go on without it. */
  critical: boolean
  start(): unknown
}

export const step = (name: string, start: () => unknown): StartupStep => ({ name, critical: false, start })
export const criticalStep = (name: string, start: () => unknown): StartupStep => ({ name, critical: true, start })

/** In this order. All else is only loaded once the window's page is on the way: its way leads through this thread. */
export const WINDOW_STEPS: readonly StartupStep[] = [
  step('logger', initLoggerService),
  criticalStep('create-windows', () => {
    holdRequests()
    createMainWindow()
  }),
  step('config', initConfigService),
  step('settings', answerWithSettings),
  step('page-found', firstPageFound),
  step('open-window', openFirstWindow),
]
