import { acquireGlobalInputHook } from '../system/global-input-hook.ts'
import { getSoundEffectService, getZaredModeService } from './pending-services.ts'
import { onPlainEscape } from './plain-escape.ts'
import { getShutdownRegistry } from './shutdown-registry.ts'

/** Joins dictation to its keys, the recording tip, the sounds and the history. */
export function initZaredMode(): void {
  const dictation = getZaredModeService()
  dictation.connectKeyBindings()
  const sounds = getSoundEffectService()
  const shutdown = getShutdownRegistry()
  shutdown.register({ name: 'zared-mode', dispose: () => dictation.dispose() })
  shutdown.register({ name: 'zared-escape-hook', dispose: acquireGlobalInputHook() })
  onPlainEscape(() => dictation.requestEscape())
  dictation.on('session-started', () => sounds.play('recording-start'))
}
