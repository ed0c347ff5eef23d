import { systemPreferences } from 'electron'

/** A Mac hands over silence until it is answered, which would cost the first dictation. */
export function askForMicrophone(): void {
  if (process.platform === 'darwin') void systemPreferences.askForMediaAccess('microphone')
}

/** It would stay silent, without an error. */
export function isMicrophoneRefused(): boolean {
  return (
    process.platform === 'darwin' &&
    ['denied', 'restricted'].includes(systemPreferences.getMediaAccessStatus('microphone'))
  )
}
