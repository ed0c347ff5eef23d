import { app } from 'electron'
import { createRemotePolicySource, type UpdatePolicySource } from './policy-source.ts'
import { createShellUpdater, type UpdaterHandlers, type UpdaterPort } from './shell-updater.ts'
import { createDialogPrompter, type UpdatePrompter } from './update-prompter.ts'

/** All that the update service reaches the world through. */
export interface UpdateServiceDeps {
  createUpdater: (handlers: UpdaterHandlers) => UpdaterPort | undefined
  policySource: UpdatePolicySource
  prompter: UpdatePrompter
  currentVersion: () => string
  now: () => number
}

export function withDefaultPorts(ports: Partial<UpdateServiceDeps>): UpdateServiceDeps {
  return {
    createUpdater: createShellUpdater,
    policySource: createRemotePolicySource(),
    prompter: createDialogPrompter(),
    currentVersion: () => app.getVersion(),
    now: Date.now,
    ...ports,
  }
}
