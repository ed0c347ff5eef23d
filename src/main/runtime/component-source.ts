import type { ComponentSource, RuntimeComponent } from '../../shared/speech/types.ts'
import { RUNTIME_FEED_URL } from '../../shared/updates/update-feed.ts'
import { isCarried } from '../system/paths.ts'
import { getRuntimeProvisioner } from './runtime-provisioner.ts'

export function sourceOf(component: RuntimeComponent): ComponentSource {
  if (isCarried(component)) return 'program'
  return RUNTIME_FEED_URL ? 'feed' : 'nowhere'
}

/** Whether a component is neither here nor to be had, so that nothing which needs it may be offered. */
export function isUnavailable(component: RuntimeComponent): boolean {
  return sourceOf(component) === 'nowhere' && !getRuntimeProvisioner().isInstalled(component)
}
