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

/** No recorder gets it then, and none is told why. */
export function isMicrophoneOffInWindows(): boolean {
  return process.platform === 'win32' && systemPreferences.getMediaAccessStatus('microphone') === 'denied'
}
