import { loadSessionRecord } from '../cloud/session-token-store.ts'
import { openForUser, openLocal } from '../data/database.ts'
import { holdRequests } from '../ipc/handle.ts'
import { initConfigService } from '../settings/config-service.ts'
import { tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { getLogger, initLoggerService } from '../system/logger.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { createMainWindow, firstPageFound } from '../windows/main-window.ts'
import { openStartupDatabase } from './startup-database.ts'
import { createTray } from './tray.ts'

export interface StartupStep {
  name: string
  /** Whether the program can't go on without it. */
  critical: boolean
  start(): unknown
}

const log = getLogger('bootstrap')

export const step = (name: string, start: () => unknown): StartupStep => ({ name, critical: false, start })
export const criticalStep = (name: string, start: () => unknown): StartupStep => ({ name, critical: true, start })

/** In this order. All other services are only loaded once the window's page is on the way. */
export const WINDOW_STEPS: readonly StartupStep[] = [
  step('logger', initLoggerService),
  step('config', initConfigService),
  criticalStep('database', openDatabase),
  criticalStep('create-windows', () => {
    holdRequests()
    createMainWindow()
  }),
  step('tray', createTray),
  step('input-hook', hearKeysSoon),
  step('navigation', firstPageFound),
]

/** It takes longer to start than all services that listen to it. */
function hearKeysSoon() {
  getShutdownRegistry().register({ name: 'input-hook', dispose: tryAcquireGlobalInputHook() })
}

function openDatabase() {
  const { created, dbPath, accountUserId } = openStartupDatabase({
    storedAccountUserId: () => loadSessionRecord()?.userId ?? null,
    openForUser,
    openLocal,
    warn: (text) => log.warn(`[bootstrap] ${text}`),
  })
  log.info(`[bootstrap] ${accountUserId ? 'account' : 'local'} database opened: ${dbPath} (created=${String(created)})`)
}
